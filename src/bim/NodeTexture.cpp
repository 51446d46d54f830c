/*
 * Cuts regions out of one encoded picture and hands them out as textures that read their pixels on
 * demand. Both getters lead to FindOrCreateRegionTexture(), which shares one texture among equal
 * pixel rectangles while somebody holds it. The object must belong to a std::shared_ptr before a
 * texture is requested, because the pixel source calls shared_from_this(). The mutex guards the
 * map, the counters and the decoded picture.
 */
#include "NodeTexture.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MAX_TOTAL_REGION_SIZE = 4;  // of all regions together, as a multiple of the texture's size

}  // namespace

int NodeTexture::RoundToEven(float value) {
  const int nearestInteger = static_cast<int>(std::nearbyint(value));
  if (nearestInteger % 2 == 0) return nearestInteger;
  return static_cast<float>(nearestInteger + 1) - value <= 0.5f ? nearestInteger + 1 : nearestInteger - 1;
}

NodeTexture::NodeTexture(BytesPtr encoded) : _encodedImage(std::move(encoded)) {
  try {
    std::tie(_imageWidth, _imageHeight) = SizeOfImage(*_encodedImage);
  } catch (...) {
    // The size stays 0, and by this the getters know that they must return nullptr.
    WriteException(std::current_exception());
  }
}

TexturePtr NodeTexture::FullTexture() {
  return _imageWidth == 0 ? nullptr : FindOrCreateRegionTexture({0, 0, _imageWidth, _imageHeight});
}

TexturePtr NodeTexture::TextureOfRegion(const Region& region) {
  return _imageWidth == 0 ? nullptr : FindOrCreateRegionTexture(ToPixelRectangle(region));
}

TexturePtr NodeTexture::FindOrCreateRegionTexture(const Rectangle& pixels) {
  const std::lock_guard lock(_mutex);
  const auto [found, isNewRegion] = _regionTextures.try_emplace(pixels);
  std::weak_ptr<Texture>& cachedTexture = found->second;
  if (TexturePtr texture = cachedTexture.lock()) return texture;
  // The key stays in the map after its texture has gone, so a region that is created again isn't
  // counted twice.
  if (isNewRegion) _regionPixelCount += static_cast<std::int64_t>(pixels.Width) * pixels.Height;
  if (_regionPixelCount > MAX_TOTAL_REGION_SIZE * _imageWidth * _imageHeight)
    throw std::runtime_error("The parts of the model's picture overlap too much.");
  ++_unreadRegionCount;
  const TexturePtr texture = Texture::CreateFromPixelSource(
      pixels.Width, pixels.Height, [self = shared_from_this(), pixels] { return self->ReadRegionPixels(pixels); },
      Texture::Wrap::Repeat);
  cachedTexture = texture;
  return texture;
}

NodeTexture::Rectangle NodeTexture::ToPixelRectangle(const Region& region) const {
  const auto toEvenPixel = [](float ratio, int size) { return RoundToEven(ratio * static_cast<float>(size)); };
  // Leaves room for at least one pixel: in a width of 64, a region from 1 to 1 starts at 63 and
  // ends at 64.
  const int left = std::clamp(toEvenPixel(region.MinU, _imageWidth), 0, _imageWidth - 1);
  const int bottom = std::clamp(toEvenPixel(region.MinV, _imageHeight), 0, _imageHeight - 1);
  return {left, bottom, std::clamp(toEvenPixel(region.MaxU, _imageWidth), left + 1, _imageWidth) - left,
          std::clamp(toEvenPixel(region.MaxV, _imageHeight), bottom + 1, _imageHeight) - bottom};
}

Image NodeTexture::ReadRegionPixels(const Rectangle& pixels) {
  std::shared_ptr<const Image> image;
  {
    const std::lock_guard lock(_mutex);
    // Decoding under the lock makes other threads wait for this picture instead of decoding it
    // too.
    if (!_decodedImage) _decodedImage = std::make_shared<const Image>(DecodeImage(*_encodedImage));
    image = _decodedImage;
    if (--_unreadRegionCount <= 0) _decodedImage = nullptr;
  }
  return Cropped(*image, pixels.Left, pixels.Bottom, pixels.Width, pixels.Height);
}

}  // namespace plom
