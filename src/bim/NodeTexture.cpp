#include "NodeTexture.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MAX_OVERLAP = 4;  // maximum size of all regions together, as a multiple of the whole texture

}  // namespace

int NodeTexture::RoundToEven(float value) {
  const int nearest = static_cast<int>(std::nearbyint(value));
  if (nearest % 2 == 0) return nearest;
  return static_cast<float>(nearest + 1) - value <= 0.5f ? nearest + 1 : nearest - 1;
}

NodeTexture::NodeTexture(BytesPtr encoded) : _encodedImage(std::move(encoded)) {
  try {
    std::tie(_width, _height) = SizeOfImage(*_encodedImage);
  } catch (...) {
    WriteException(std::current_exception());
  }
}

TexturePtr NodeTexture::FullTexture() { return _width == 0 ? nullptr : FindOrCreateRegion({0, 0, _width, _height}); }

TexturePtr NodeTexture::PartAt(const Region& region) {
  return _width == 0 ? nullptr : FindOrCreateRegion(PixelsOf(region));
}

TexturePtr NodeTexture::FindOrCreateRegion(const Rectangle& pixels) {
  const std::lock_guard lock(_mutex);
  const auto [found, isNew] = _regionTextures.try_emplace(pixels);
  std::weak_ptr<Texture>& cachedRegion = found->second;
  if (TexturePtr region = cachedRegion.lock()) return region;
  if (isNew) _regionPixelCount += static_cast<std::int64_t>(pixels.Width) * pixels.Height;
  if (_regionPixelCount > MAX_OVERLAP * _width * _height)
    throw std::runtime_error("The parts of the model's picture overlap too much.");
  ++_unreadRegionCount;
  const TexturePtr region = Texture::FromSource(
      pixels.Width, pixels.Height, [self = shared_from_this(), pixels] { return self->Crop(pixels); },
      Texture::Wrap::Repeat);
  cachedRegion = region;
  return region;
}

NodeTexture::Rectangle NodeTexture::PixelsOf(const Region& region) const {
  const auto pixelOf = [](float ratio, int size) { return RoundToEven(ratio * static_cast<float>(size)); };
  const int left = std::clamp(pixelOf(region.MinU, _width), 0, _width - 1);
  const int bottom = std::clamp(pixelOf(region.MinV, _height), 0, _height - 1);
  return {left, bottom, std::clamp(pixelOf(region.MaxU, _width), left + 1, _width) - left,
          std::clamp(pixelOf(region.MaxV, _height), bottom + 1, _height) - bottom};
}

Image NodeTexture::Crop(const Rectangle& pixels) {
  std::shared_ptr<const Image> image;
  {
    const std::lock_guard lock(_mutex);
    if (!_decodedImage) _decodedImage = std::make_shared<const Image>(DecodeImage(*_encodedImage));
    image = _decodedImage;
    if (--_unreadRegionCount <= 0) _decodedImage = nullptr;
  }
  return Cropped(*image, pixels.Left, pixels.Bottom, pixels.Width, pixels.Height);
}

}  // namespace plom
