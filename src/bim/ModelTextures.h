// Prepares the textures of all models in the scene. They share a fixed amount of memory: if they need more, the largest
// ones are halved in width and height until they fit. Other threads decode the textures. In each frame, one of them or
// a few small ones are uploaded to the graphics device. Only for the main thread.
#pragma once

#include <map>

#include "Jobs.h"
#include "Texture.h"

namespace plom {

class ModelTextures {
 public:
  static constexpr std::int64_t MAX_BYTES = 256 << 20;

  explicit ModelTextures(std::int64_t maxBytes = MAX_BYTES)
      : _maxBytes(maxBytes), _maxBytesInPreparation(maxBytes / 4) {}

  // True if the texture can be drawn without a delay. The first call starts its preparation.
  bool IsReady(const TexturePtr& picture);
  void PrepareNext();  // call it in each frame: prepares textures, and uploads those that are ready

 private:
  struct PreparedImage {
    Image Pixels;
    Texture::Source Source;  // computes the same pixels again after they were freed
  };
  struct Entry {
    std::weak_ptr<Texture> Picture;
    Texture::Source Source;
    int Width = 0, Height = 0;  // of the source's image
    int Halvings = 0;           // number of halvings that are still necessary
    bool IsReady = false;
    std::shared_ptr<Job<std::shared_ptr<PreparedImage>>> Preparation = {};
    int PreparedHalvings = 0;

    std::int64_t Bytes(int halvings) const;
  };
  static PreparedImage Prepare(const Texture::Source& source, int halvings);
  void HalveLargestTextures();
  void UploadPreparedTextures();
  static void Upload(Entry& entry);
  bool StartPreparations();

  const std::int64_t _maxBytes;
  const std::int64_t _maxBytesInPreparation;       // part of _maxBytes that is reserved for textures in preparation
  std::map<std::uint64_t, Entry> _textureEntries;  // by Texture::Number()
  bool _hasNewTextures = false, _hasPendingTextures = false;
};

}  // namespace plom
