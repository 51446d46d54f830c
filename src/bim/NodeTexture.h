// The picture of a node, of which each part may cover a surface of its own, again and again. Any thread.
#pragma once

#include <map>
#include <mutex>

#include "BimApiClient.h"
#include "Texture.h"

namespace plom {

// A part of a picture: shares of its width and height from the lower left.
struct Region {
  float MinU = 0, MinV = 0, MaxU = 0, MaxV = 0;

  // The corners may come in any order.
  Region(float u0, float v0, float u1, float v1)
      : MinU(std::min(u0, u1)), MinV(std::min(v0, v1)), MaxU(std::max(u0, u1)), MaxV(std::max(v0, v1)) {}
  auto operator<=>(const Region&) const = default;
};

class NodeTexture : public std::enable_shared_from_this<NodeTexture> {
 public:
  explicit NodeTexture(BytesPtr encoded);

  // Nothing when the picture cannot be read.
  TexturePtr FullTexture();
  TexturePtr PartAt(const Region& region);

  static int RoundToEven(float value);

 private:
  struct Rectangle {
    int Left, Bottom, Width, Height;
    auto operator<=>(const Rectangle&) const = default;
  };
  Rectangle PixelsOf(const Region& region) const;
  TexturePtr Share(const Rectangle& place);
  Image Cut(const Rectangle& part);

  std::mutex _mutex;
  const BytesPtr _encoded;
  int _width = 0, _height = 0;
  std::map<Rectangle, std::weak_ptr<Texture>> _parts;  // which keep this
  std::int64_t _cutPixels = 0;
  int _uncut = 0;                         // parts of which nobody has asked for the pixels
  std::shared_ptr<const Image> _decoded;  // while there are some
};

}  // namespace plom
