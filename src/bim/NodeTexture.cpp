#include "NodeTexture.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MOST_OVERLAPS = 4;  // of the parts of one picture, on average

TexturePtr Repeating(Image image) {
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

}  // namespace

int NodeTexture::RoundToEven(float value) {
  const int nearest = static_cast<int>(std::nearbyint(value));
  if (nearest % 2 == 0) return nearest;
  return static_cast<float>(nearest + 1) - value <= 0.5f ? nearest + 1 : nearest - 1;
}

void NodeTexture::Decode() {
  if (!_encoded) return;
  try {
    _whole = Repeating(DecodeImage(*_encoded));
  } catch (...) {
    WriteException(std::current_exception());
  }
  _encoded = nullptr;
}

TexturePtr NodeTexture::Whole() {
  const std::lock_guard lock(_mutex);
  Decode();
  return _whole;
}

TexturePtr NodeTexture::PartAt(const Region& region) {
  const std::lock_guard lock(_mutex);
  Decode();
  if (!_whole) return nullptr;
  TexturePtr& part = _parts[region];
  if (!part) part = Cut(region);
  return part;
}

TexturePtr NodeTexture::Cut(const Region& region) {
  const int width = _whole->Width(), height = _whole->Height();
  const auto pixelOf = [](float share, int size) { return RoundToEven(share * static_cast<float>(size)); };
  const int left = std::clamp(pixelOf(region.MinU, width), 0, width - 1);
  const int bottom = std::clamp(pixelOf(region.MinV, height), 0, height - 1);
  const int right = std::clamp(pixelOf(region.MaxU, width), left + 1, width);
  const int top = std::clamp(pixelOf(region.MaxV, height), bottom + 1, height);
  if (right - left == width && top - bottom == height) return _whole;

  _cutPixels += static_cast<std::int64_t>(right - left) * (top - bottom);
  if (_cutPixels > MOST_OVERLAPS * width * height)
    throw std::runtime_error("The parts of the model's picture overlap too much.");
  return Repeating(Cropped(_whole->Pixels(), left, bottom, right - left, top - bottom));
}

}  // namespace plom
