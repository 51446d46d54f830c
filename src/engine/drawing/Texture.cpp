/*
 * Keeps a picture's pixels in main memory and computes them again on demand. A texture with a
 * pixel source may drop its pixels, and LoadImageIfNeeded() calls the source when they are empty.
 * Targets and cubes are created without a source, so their pixels stay. The cached state is
 * mutable, so reading a const texture can load pixels or fetch them from the graphics device.
 */
#include "Texture.h"

#include <atomic>
#include <stdexcept>

#include "GpuTexture.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr int CUBE_FACES = 6;
constexpr int MAXIMUM_DECODED_SIDE = 2048;  // pixels; larger pictures are reduced to save memory

std::uint64_t NextUniqueNumber() {
  static std::atomic<std::uint64_t> lastNumber = 0;  // textures may be made on any thread
  return ++lastNumber;
}

}  // namespace

Texture::Texture(Image image, Filter filter, WrapModes wrapModes)
    : _image(std::move(image)), _filter(filter), _wrapModes(wrapModes), _uniqueId(NextUniqueNumber()) {}
Texture::~Texture() = default;

TexturePtr Texture::Decode(std::string encodedImage, Filter filter, WrapModes wrapModes) {
  constexpr int JPG_QUALITY = 90;
  Image image = DecodeImage(encodedImage);
  if (const int longerSide = std::max(image.Width, image.Height); longerSide > MAXIMUM_DECODED_SIDE) {
    // Keeps the proportions: 4096 x 1024 becomes 2048 x 512. The minimum of 1 is for very narrow
    // pictures, since 5000 x 1 would give a height of 1 * 2048 / 5000 = 0.
    image = Resized(image, std::max(1, image.Width * MAXIMUM_DECODED_SIDE / longerSide),
                    std::max(1, image.Height * MAXIMUM_DECODED_SIDE / longerSide));
    // JPG has no alpha channel, so a picture with transparency must become a PNG.
    encodedImage = image.IsOpaque() ? EncodeJpg(image, JPG_QUALITY) : EncodePng(image);
  }
  auto texture = std::make_shared<Texture>(std::move(image), filter, wrapModes);
  // Stored while the pixels are here, because IsOpaque() does not call the source after they are
  // freed.
  texture->_isOpaque = texture->_image.IsOpaque();
  texture->_pixelSource = [encodedImage = std::move(encodedImage)] { return DecodeImage(encodedImage); };
  return texture;
}

TexturePtr Texture::CreateFromPixelSource(int width, int height, Source source, WrapModes wrapModes) {
  auto texture = std::make_shared<Texture>(Image(), Filter::Mipmaps, wrapModes);
  texture->_image.Width = width;
  texture->_image.Height = height;
  texture->_pixelSource = std::move(source);
  return texture;
}

void Texture::ReplaceImage(Image image, Source source) {
  _image = std::move(image);
  _isOpaque.reset();
  _pixelSource = std::move(source);
  _gpuTexture.reset();  // frees the old picture on the graphics device, and makes the next use upload the new one
  if (HasGraphics()) GpuTexture::UploadIfChanged(*this);
}

TexturePtr Texture::CreateTarget(int width, int height) {
  auto target = std::make_shared<Texture>(Image(width, height), Filter::Linear);
  target->_isCameraTarget = true;
  return target;
}

TexturePtr Texture::CreateCube(int facePixels) {
  auto cube = std::make_shared<Texture>(Image(facePixels, facePixels * CUBE_FACES, BLACK), Filter::Linear);
  cube->_isCube = true;
  return cube;
}

bool Texture::IsOpaque() const {
  if (_isCameraTarget) return false;
  if (!_isOpaque && !_image.Rgba.empty()) _isOpaque = _image.IsOpaque();
  return _isOpaque.value_or(false);
}

const Image& Texture::Pixels() const {
  if (_isGpuCopyNewer && HasGraphics()) GpuTexture::UploadIfChanged(*this).ReadBack(*this);
  return LoadImageIfNeeded();
}

const Image& Texture::LoadImageIfNeeded() const {
  // The whole image is replaced, so the size from the source replaces the size given at creation.
  if (_image.Rgba.empty() && _pixelSource) _image = _pixelSource();
  return _image;
}

void Texture::FreePixelsIfRestorable() const {
  // The swap releases the memory, whereas clear() would keep the capacity. Width and height stay
  // valid.
  if (_pixelSource) std::vector<std::uint8_t>().swap(_image.Rgba);
}

void Texture::SetFace(CubeFace face, const Image& image) {
  if (!_isCube) throw std::invalid_argument("Only a cube texture has faces.");
  const int faceSide = _image.Width;
  const bool hasFaceSize = image.Width == faceSide && image.Height == faceSide;
  const Image& facePicture = hasFaceSize ? image : Resized(image, faceSide, faceSide);
  // The faces lie one after another: NegativeY has number 3, so it starts after three whole faces.
  std::copy(facePicture.Rgba.begin(), facePicture.Rgba.end(),
            _image.Rgba.begin() + static_cast<std::ptrdiff_t>(facePicture.Rgba.size()) * static_cast<int>(face));
  _isOpaque.reset();
  ++_version;
}

}  // namespace plom
