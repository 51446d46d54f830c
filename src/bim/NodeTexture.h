// The texture of a node. A surface may repeat a region of this texture like tiles, so each region becomes a texture of
// its own. Can be used on any thread.
#pragma once

#include <map>
#include <mutex>

#include "BimApiClient.h"
#include "Texture.h"

namespace plom {

// A region of a texture, as ratios of its width and height from the lower left.
struct Region {
  float MinU = 0, MinV = 0, MaxU = 0, MaxV = 0;

  // (u0, v0) and (u1, v1) are opposite corners of the region, in any order.
  Region(float u0, float v0, float u1, float v1)
      : MinU(std::min(u0, u1)), MinV(std::min(v0, v1)), MaxU(std::max(u0, u1)), MaxV(std::max(v0, v1)) {}
  auto operator<=>(const Region&) const = default;
};

class NodeTexture : public std::enable_shared_from_this<NodeTexture> {
 public:
  explicit NodeTexture(BytesPtr encoded);

  // Return nullptr if the image cannot be read. Throw std::runtime_error if all regions together are too large.
  TexturePtr FullTexture();
  TexturePtr TextureOfRegion(const Region& region);

  static int RoundToEven(float value);

 private:
  struct Rectangle {
    int Left, Bottom, Width, Height;
    auto operator<=>(const Rectangle&) const = default;
  };
  Rectangle ToPixelRectangle(const Region& region) const;
  TexturePtr FindOrCreateRegionTexture(const Rectangle& pixels);
  Image ReadRegionPixels(const Rectangle& pixels);

  std::mutex _mutex;
  const BytesPtr _encodedImage;
  int _imageWidth = 0, _imageHeight = 0;
  std::map<Rectangle, std::weak_ptr<Texture>> _regionTextures;  // weak pointers, as the textures keep this object alive
  std::int64_t _regionPixelCount = 0;                           // of all regions that were ever created
  int _unreadRegionCount = 0;                                   // regions whose pixels were not needed yet
  std::shared_ptr<const Image> _decodedImage;                   // cached until the pixels of all regions were read
};

}  // namespace plom
