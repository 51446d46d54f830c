#include "Texture.h"

#include <map>

#include "Graphics.h"
#include "GraphicsDevice.h"

namespace plom {

Texture::Texture(Image image, Filter filter, Wrap wrap) : _image(std::move(image)), _filter(filter), _wrap(wrap) {}
Texture::~Texture() = default;

TexturePtr Texture::Target(int width, int height) {
  auto target = std::make_shared<Texture>(Image(width, height));
  target->_isTarget = true;
  return target;
}

const Image& Texture::Pixels() const {
  if (_isDrawnTo && GraphicsDevice::Current()) {
    GraphicsDevice::Current()->ReadBack(*this);
    _isDrawnTo = false;
  }
  return _image;
}

void Texture::SetPixels(Image image) {
  _image = std::move(image);
  _isDrawnTo = false;
  ++_version;
}

TexturePtr LoadTexture(const std::string& resourcePath) {
  static std::map<std::string, std::weak_ptr<Texture>> loaded;
  auto& known = loaded[resourcePath];
  TexturePtr texture = known.lock();
  if (!texture) known = texture = std::make_shared<Texture>(ReadImage(ResourceFolder() / resourcePath), Texture::Filter::Mipmaps);
  return texture;
}

}  // namespace plom
