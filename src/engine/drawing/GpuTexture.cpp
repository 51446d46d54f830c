/*
 * Keeps a texture's copy on the device and lets cameras draw into it. UploadIfChanged() creates
 * the copy if needed and uploads it when the version differs. BindAsTarget() makes the framebuffer
 * on first use and marks the device's copy as the newer one, until ReadBack() fetches the pixels.
 * Colours are multiplied by alpha on the way to the device and divided by it on the way back.
 */
#include "GpuTexture.h"

#include <GLES3/gl3.h>

#include "GraphicsDevice.h"

namespace plom {
namespace {

constexpr std::size_t CHANNELS = 4;
constexpr int OPAQUE_ALPHA = 255;

// Adding half the divisor rounds to the nearest integer: 200 with alpha 128 gives (25600 + 127) /
// 255 = 100.
Image MultiplyByAlpha(Image image) {
  for (std::size_t i = 0; i < image.Rgba.size(); i += CHANNELS) {
    const int alpha = image.Rgba[i + 3];
    for (std::size_t c = 0; c < 3; ++c)
      image.Rgba[i + c] = static_cast<std::uint8_t>((image.Rgba[i + c] * alpha + OPAQUE_ALPHA / 2) / OPAQUE_ALPHA);
  }
  return image;
}

// Rounding makes the way back inexact: 100 with alpha 128 gives (25500 + 64) / 128 = 199, not the
// original 200. The limit of 255 matters where a colour is larger than its alpha, as the result
// would not fit into a byte.
void DivideByAlpha(Image& image) {
  for (std::size_t i = 0; i < image.Rgba.size(); i += CHANNELS) {
    const int alpha = image.Rgba[i + 3];
    // Alpha 0 cannot be divided by, and alpha 255 would change nothing.
    if (alpha == 0 || alpha == OPAQUE_ALPHA) continue;
    for (std::size_t c = 0; c < 3; ++c)
      image.Rgba[i + c] =
          static_cast<std::uint8_t>(std::min(OPAQUE_ALPHA, (image.Rgba[i + c] * OPAQUE_ALPHA + alpha / 2) / alpha));
  }
}

GLint ToWrapMode(Texture::Wrap wrap) {
  switch (wrap) {
    case Texture::Wrap::Repeat: return GL_REPEAT;
    case Texture::Wrap::Mirror: return GL_MIRRORED_REPEAT;
    default: return GL_CLAMP_TO_EDGE;
  }
}

void UploadImage(GLenum target, int width, int height, const std::uint8_t* pixels) {
  glTexImage2D(target, 0, GL_RGBA, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
}

}  // namespace

GpuTexture::GpuTexture() : _deviceNumber(GraphicsDevice::CurrentDeviceNumber()) { glGenTextures(1, &_id); }

GpuTexture::~GpuTexture() {
  if (_deviceNumber != GraphicsDevice::CurrentDeviceNumber()) return;  // the texture was freed with its context
  glDeleteTextures(1, &_id);
  if (_framebuffer) glDeleteFramebuffers(1, &_framebuffer);
  if (_depthBuffer) glDeleteRenderbuffers(1, &_depthBuffer);
}

GpuTexture& GpuTexture::UploadIfChanged(const Texture& texture) {
  auto* gpuTexture = static_cast<GpuTexture*>(texture._gpuTexture.get());
  if (!gpuTexture || gpuTexture->_deviceNumber != GraphicsDevice::CurrentDeviceNumber()) {
    const std::shared_ptr<GpuTexture> newGpuTexture(new GpuTexture);
    texture._gpuTexture = newGpuTexture;
    gpuTexture = newGpuTexture.get();
  }
  if (gpuTexture->_uploadedVersion != texture._version) gpuTexture->Upload(texture);
  return *gpuTexture;
}

void GpuTexture::Upload(const Texture& texture) {
  _uploadedVersion = texture._version;
  const GLenum textureType = texture._isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
  glActiveTexture(GL_TEXTURE0 + UPLOAD_UNIT);
  glBindTexture(textureType, _id);

  GLint maximumSide = 0;
  glGetIntegerv(texture._isCube ? GL_MAX_CUBE_MAP_TEXTURE_SIZE : GL_MAX_TEXTURE_SIZE, &maximumSide);
  const Image* image = &texture.LoadImageIfNeeded();
  Image convertedImage;
  // Shrinks only plain images. A camera target must keep its size, because its depth buffer and
  // ReadBack() use the texture's own width and height. With a limit of 4096, an image of 8192 x
  // 1000 pixels becomes 4096 x 500. The lower limit of 1 keeps very thin images from losing a
  // whole dimension.
  if (!texture._isCube && !texture._isCameraTarget && std::max(image->Width, image->Height) > maximumSide) {
    const double scale = static_cast<double>(maximumSide) / std::max(image->Width, image->Height);
    convertedImage = Resized(*image, std::max(1, static_cast<int>(image->Width * scale)),
                             std::max(1, static_cast<int>(image->Height * scale)));
    image = &convertedImage;
  }
  // MultiplyByAlpha() works on its own copy, so `image` may already point to convertedImage here.
  if (!texture.IsOpaque()) {
    convertedImage = MultiplyByAlpha(*image);
    image = &convertedImage;
  }
  if (texture._isCube) {
    // The six square faces lie one after another in the image, in OpenGL's order: +X, -X, +Y, -Y,
    // +Z, -Z.
    const std::size_t bytesPerFace = image->Rgba.size() / 6;
    for (unsigned face = 0; face < 6; ++face)
      UploadImage(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, image->Width, image->Width,
                  image->Rgba.data() + face * bytesPerFace);
  } else {
    UploadImage(GL_TEXTURE_2D, image->Width, image->Height, image->Rgba.data());
  }

  const bool usesNearestFilter = texture._filter == Texture::Filter::Nearest;
  // An image without pixels has nothing to compute smaller levels from. It gets the linear filter,
  // since a mipmap filter needs all levels to be present.
  const bool hasMipmaps = texture._filter == Texture::Filter::Mipmaps && !image->Rgba.empty();
  if (hasMipmaps) glGenerateMipmap(textureType);
  glTexParameteri(textureType, GL_TEXTURE_MIN_FILTER,
                  usesNearestFilter ? GL_NEAREST
                  : hasMipmaps      ? GL_LINEAR_MIPMAP_LINEAR
                                    : GL_LINEAR);
  glTexParameteri(textureType, GL_TEXTURE_MAG_FILTER, usesNearestFilter ? GL_NEAREST : GL_LINEAR);
  glTexParameteri(textureType, GL_TEXTURE_WRAP_S, ToWrapMode(texture._wrapModes.Horizontal));
  glTexParameteri(textureType, GL_TEXTURE_WRAP_T, ToWrapMode(texture._wrapModes.Vertical));
  // This comes last, because `image` may point to the texture's own pixels up to here.
  texture.FreePixelsIfRestorable();
}

// Needs a texture whose storage exists already, which UploadIfChanged() ensures. The stencil bits
// serve outlines and canvas masks.
void GpuTexture::CreateFramebuffer(const Texture& texture) {
  glGenFramebuffers(1, &_framebuffer);
  glGenRenderbuffers(1, &_depthBuffer);
  glBindRenderbuffer(GL_RENDERBUFFER, _depthBuffer);
  glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, texture.Width(), texture.Height());
  glBindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
  glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _id, 0);
  glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, _depthBuffer);
}

void GpuTexture::BindAsTarget(const Texture& texture) {
  if (!_framebuffer) CreateFramebuffer(texture);
  glBindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
  texture._isGpuCopyNewer = true;
}

void GpuTexture::ReadBack(const Texture& texture) {
  // Without a framebuffer no camera has drawn here, so there is nothing to fetch.
  if (!_framebuffer) return;
  // The framebuffer stays bound afterwards, so whoever draws next must bind a target first.
  glBindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
  glReadPixels(0, 0, texture.Width(), texture.Height(), GL_RGBA, GL_UNSIGNED_BYTE, texture._image.Rgba.data());
  DivideByAlpha(texture._image);
  texture._isGpuCopyNewer = false;
}

}  // namespace plom
