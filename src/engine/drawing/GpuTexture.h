// The copy of a texture on the graphics device. It is freed with the texture. Its colours are premultiplied by alpha,
// so that the edges of pictures blend without a dark rim.
#pragma once

#include <cstdint>

#include "Texture.h"

namespace plom {

// Uploads use this texture unit, because no shader reads it. Every device has at least the units 0 to 15.
inline constexpr unsigned UPLOAD_UNIT = 15;

class GpuTexture {
 public:
  // Returns the device's copy of a texture. If the texture has changed, uploads it first.
  static GpuTexture& UploadIfChanged(const Texture& texture);
  ~GpuTexture();

  unsigned Id() const { return _id; }
  // Makes this texture the target of all further draw calls, with a depth and a stencil buffer.
  void BindAsTarget(const Texture& texture);
  // Copies the drawn pixels back to the texture's image in main memory.
  void ReadBack(const Texture& texture);

 private:
  GpuTexture();
  void Upload(const Texture& texture);
  void CreateFramebuffer(const Texture& texture);

  int _deviceNumber;
  std::uint32_t _uploadedVersion = 0;
  unsigned _id = 0, _framebuffer = 0, _depthBuffer = 0;
};

}  // namespace plom
