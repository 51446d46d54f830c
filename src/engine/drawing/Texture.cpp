#include "Texture.h"

#include <atomic>
#include <stdexcept>

#include "DeviceTexture.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr int CUBE_FACES = 6;

std::uint64_t NextNumber() {
  static std::atomic<std::uint64_t> last = 0;  // textures may be made on any thread
  return ++last;
}

}  // namespace

Texture::Texture(Image image, Filter filter, Wrap wrap)
    : _image(std::move(image)), _filter(filter), _wrap(wrap), _number(NextNumber()) {}
Texture::~Texture() = default;

TexturePtr Texture::Decode(std::string file, Filter filter, Wrap wrap) {
  auto texture = std::make_shared<Texture>(DecodeImage(file), filter, wrap);
  texture->_file = std::move(file);
  return texture;
}

TexturePtr Texture::Target(int width, int height) {
  auto target = std::make_shared<Texture>(Image(width, height), Filter::Linear);
  target->_isTarget = true;
  return target;
}

TexturePtr Texture::Cube(int facePixels) {
  auto cube = std::make_shared<Texture>(Image(facePixels, facePixels * CUBE_FACES, BLACK), Filter::Linear);
  cube->_isCube = true;
  return cube;
}

const Image& Texture::Pixels() const {
  if (_isDrawnTo && HasGraphics()) DeviceTexture::Of(*this).ReadBack(*this);
  return Picture();
}

const Image& Texture::Picture() const {
  if (_image.Rgba.empty() && !_file.empty()) _image = DecodeImage(_file);
  return _image;
}

void Texture::PictureIsOnDevice() const {
  if (!_file.empty()) std::vector<std::uint8_t>().swap(_image.Rgba);
}

void Texture::SetFace(CubeFace face, const Image& image) {
  if (!_isCube) throw std::invalid_argument("Only a cube texture has faces.");
  const int side = _image.Width;
  const bool fits = image.Width == side && image.Height == side;
  const Image& picture = fits ? image : Resized(image, side, side);
  std::copy(picture.Rgba.begin(), picture.Rgba.end(),
            _image.Rgba.begin() + static_cast<std::ptrdiff_t>(picture.Rgba.size()) * static_cast<int>(face));
  ++_version;
}

}  // namespace plom
