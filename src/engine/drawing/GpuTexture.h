// A texture on the graphics device, freed with it. What lies there is premultiplied with its alpha, so that the edges
// of pictures blend without a dark rim.
#pragma once

#include <cstdint>

#include "Texture.h"

namespace plom {

// Uploads bind here, where no shader reads (each device has at least 16 units).
inline constexpr unsigned UPLOAD_UNIT = 15;

class GpuTexture {
 public:
  // The texture as it is now; what has changed is uploaded.
  static GpuTexture& Of(const Texture& texture);
  ~GpuTexture();

  unsigned Id() const { return _id; }
  // To draw into it, with depth and stencil.
  void BindAsTarget(const Texture& texture);
  void ReadBack(const Texture& texture);

 private:
  GpuTexture();
  void Upload(const Texture& texture);
  void MakeFramebuffer(const Texture& texture);

  int _device;
  std::uint32_t _version = 0;
  unsigned _id = 0, _framebuffer = 0, _depth = 0;
};

}  // namespace plom
