// Prepares the textures of all models in the scene. They share a fixed amount of memory: if they need more, the largest
// ones are halved in width and height until they fit. Other threads decode the textures. In each frame, one large
// texture or a few small ones are uploaded to the graphics device. Only for the main thread.
#pragma once

#include <map>

#include "Jobs.h"
#include "Texture.h"

namespace plom {

class ModelTextures {
 public:
  static constexpr std::int64_t MAX_TOTAL_TEXTURE_BYTES = 256 << 20;

  explicit ModelTextures(std::int64_t maxBytes = MAX_TOTAL_TEXTURE_BYTES)
      : _maxTotalTextureBytes(maxBytes), _bytesReservedForPreparation(maxBytes / 4) {}

  // True if the texture can be drawn without a delay. The first call requests its preparation by PrepareNextTextures().
  bool IsReady(const TexturePtr& texture);
  void PrepareNextTextures();  // call it in each frame: prepares textures, and uploads those that are ready

 private:
  struct PreparedImage {
    Image Pixels;
    Texture::Source Source;  // computes the same pixels again after they were freed
  };
  struct TextureEntry {
    std::weak_ptr<Texture> WeakTexture;
    Texture::Source Source;
    int Width = 0, Height = 0;  // of the source's image
    int RemainingHalvings = 0;
    bool IsReady = false;
    std::shared_ptr<Job<std::shared_ptr<PreparedImage>>> PreparationJob = {};
    int PreparedHalvings = 0;  // how many times PreparationJob halves the image

    std::int64_t ByteCountAfterHalvings(int halvings) const;
  };
  static PreparedImage PrepareImage(const Texture::Source& source, int halvings);
  void HalveLargestTextures();
  void UploadPreparedTextures();
  static void UploadTexture(TextureEntry& textureEntry);
  bool StartTexturePreparations();

  const std::int64_t _maxTotalTextureBytes;
  const std::int64_t _bytesReservedForPreparation;        // a part of _maxTotalTextureBytes
  std::map<std::uint64_t, TextureEntry> _textureEntries;  // by Texture::UniqueId()
  bool _hasNewTextures = false, _hasPendingTextures = false;
};

}  // namespace plom
