#include "NodeTexture.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MOST_OVERLAPS = 4;  // of the parts of one picture, on average

}  // namespace

int NodeTexture::RoundToEven(float value) {
  const int nearest = static_cast<int>(std::nearbyint(value));
  if (nearest % 2 == 0) return nearest;
  return static_cast<float>(nearest + 1) - value <= 0.5f ? nearest + 1 : nearest - 1;
}

NodeTexture::NodeTexture(BytesPtr encoded) : _encoded(std::move(encoded)) {
  try {
    std::tie(_width, _height) = SizeOfImage(*_encoded);
  } catch (...) {
    WriteException(std::current_exception());
  }
}

TexturePtr NodeTexture::FullTexture() { return _width == 0 ? nullptr : Share({0, 0, _width, _height}); }

TexturePtr NodeTexture::PartAt(const Region& region) { return _width == 0 ? nullptr : Share(PixelsOf(region)); }

TexturePtr NodeTexture::Share(const Rectangle& place) {
  const std::lock_guard lock(_mutex);
  const auto [found, isNew] = _parts.try_emplace(place);
  std::weak_ptr<Texture>& known = found->second;
  if (TexturePtr part = known.lock()) return part;
  if (isNew) _cutPixels += static_cast<std::int64_t>(place.Width) * place.Height;
  if (_cutPixels > MOST_OVERLAPS * _width * _height)
    throw std::runtime_error("The parts of the model's picture overlap too much.");
  ++_uncut;
  const TexturePtr part = Texture::Made(
      place.Width, place.Height, [self = shared_from_this(), place] { return self->Cut(place); },
      Texture::Wrap::Repeat);
  known = part;
  return part;
}

NodeTexture::Rectangle NodeTexture::PixelsOf(const Region& region) const {
  const auto pixelOf = [](float share, int size) { return RoundToEven(share * static_cast<float>(size)); };
  const int left = std::clamp(pixelOf(region.MinU, _width), 0, _width - 1);
  const int bottom = std::clamp(pixelOf(region.MinV, _height), 0, _height - 1);
  return {left, bottom, std::clamp(pixelOf(region.MaxU, _width), left + 1, _width) - left,
          std::clamp(pixelOf(region.MaxV, _height), bottom + 1, _height) - bottom};
}

Image NodeTexture::Cut(const Rectangle& part) {
  std::shared_ptr<const Image> whole;
  {
    const std::lock_guard lock(_mutex);
    if (!_decoded) _decoded = std::make_shared<const Image>(DecodeImage(*_encoded));
    whole = _decoded;
    if (--_uncut <= 0) _decoded = nullptr;
  }
  return Cropped(*whole, part.Left, part.Bottom, part.Width, part.Height);
}

}  // namespace plom
