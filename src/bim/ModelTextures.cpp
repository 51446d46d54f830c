#include "ModelTextures.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MAX_BYTES_PER_FRAME = 2 << 20;  // limits the small textures that are uploaded in one frame
constexpr int JPG_QUALITY = 90;

int Halved(int pixels, int times) { return std::max(1, pixels >> times); }

// Returns the image with half its width and height. The original must be opaque, with even width and height.
Image Halved(const Image& image) {
  constexpr std::size_t CHANNELS = 4;
  Image halvedImage;
  halvedImage.Width = image.Width / 2;
  halvedImage.Height = image.Height / 2;
  halvedImage.Rgba.resize(image.Rgba.size() / 4);
  const std::size_t row = static_cast<std::size_t>(image.Width) * CHANNELS;
  const std::uint8_t* from = image.Rgba.data();
  std::uint8_t* to = halvedImage.Rgba.data();
  for (int y = 0; y < halvedImage.Height; ++y, from += row)
    for (int x = 0; x < halvedImage.Width; ++x, from += CHANNELS)
      for (std::size_t c = 0; c < CHANNELS; ++c, ++from)
        *to++ = static_cast<std::uint8_t>((from[0] + from[CHANNELS] + from[row] + from[row + CHANNELS] + 2) / 4);
  return halvedImage;
}

}  // namespace

std::int64_t ModelTextures::Entry::Bytes(int halvings) const {
  constexpr int BYTES_PER_PIXEL = 4;
  const std::int64_t pixels = static_cast<std::int64_t>(Halved(Width, halvings)) * Halved(Height, halvings);
  return pixels * BYTES_PER_PIXEL * 4 / 3;  // the mipmaps need another third
}

bool ModelTextures::IsReady(const TexturePtr& picture) {
  if (!picture || !picture->PixelSource()) return true;
  const auto [found, isNew] = _textureEntries.try_emplace(picture->Number());
  if (isNew) {
    found->second = {picture, picture->PixelSource(), picture->Width(), picture->Height()};
    _hasNewTextures = _hasPendingTextures = true;
  }
  return found->second.IsReady;
}

void ModelTextures::PrepareNext() {
  if (!_hasPendingTextures) return;
  std::erase_if(_textureEntries, [](const auto& entry) { return entry.second.Picture.expired(); });
  if (std::exchange(_hasNewTextures, false)) HalveLargestTextures();
  UploadPreparedTextures();
  _hasPendingTextures = StartPreparations();
}

void ModelTextures::HalveLargestTextures() {
  std::int64_t totalBytes = _maxBytesInPreparation;
  std::vector<std::pair<std::int64_t, Entry*>> entriesBySize;
  for (auto& [number, entry] : _textureEntries) {
    entriesBySize.emplace_back(entry.Bytes(entry.Halvings), &entry);
    totalBytes += entriesBySize.back().first;
  }
  std::ranges::make_heap(entriesBySize);
  while (totalBytes > _maxBytes && !entriesBySize.empty()) {
    std::ranges::pop_heap(entriesBySize);
    auto& [bytes, entry] = entriesBySize.back();
    const std::int64_t halvedBytes = entry->Bytes(entry->Halvings + 1);
    if (halvedBytes == bytes) return;  // even the largest texture is only one pixel
    ++entry->Halvings;
    totalBytes -= bytes - halvedBytes;
    bytes = halvedBytes;
    std::ranges::push_heap(entriesBySize);
  }
}

void ModelTextures::UploadPreparedTextures() {
  std::int64_t uploadedBytes = 0;
  for (auto& [number, entry] : _textureEntries) {
    if (!entry.Preparation || !entry.Preparation->IsDone()) continue;
    const std::int64_t bytes = entry.Bytes(entry.PreparedHalvings);
    if (uploadedBytes > 0 && uploadedBytes + bytes > MAX_BYTES_PER_FRAME) return;
    uploadedBytes += bytes;
    Upload(entry);
  }
}

// If a texture is damaged, it becomes white, so that its model can be shown.
void ModelTextures::Upload(Entry& entry) {
  const auto preparation = std::exchange(entry.Preparation, nullptr);
  const TexturePtr picture = entry.Picture.lock();
  if (!picture) return;
  entry.IsReady = true;
  entry.Halvings -= entry.PreparedHalvings;
  try {
    PreparedImage& prepared = *preparation->Result();
    entry.Source = prepared.Source;
    picture->Replace(std::move(prepared.Pixels), std::move(prepared.Source));
  } catch (...) {
    WriteException(std::current_exception());
    entry.Halvings = 0;
    picture->Replace(Image(1, 1, WHITE), {});
  }
  entry.Width = picture->Width();
  entry.Height = picture->Height();
}

// Prepares textures on other threads: as many as memory allows, but at least one. Returns false if none needs it.
bool ModelTextures::StartPreparations() {
  std::int64_t bytesInPreparation = 0, readyBytes = 0;
  for (const auto& [number, entry] : _textureEntries) {
    if (entry.Preparation) bytesInPreparation += entry.Bytes(0);
    if (entry.IsReady) readyBytes += entry.Bytes(0);
  }
  const std::int64_t maxBytes = std::max(_maxBytesInPreparation, _maxBytes - readyBytes);
  for (auto& [number, entry] : _textureEntries) {
    if (entry.Preparation || (entry.IsReady && entry.Halvings == 0)) continue;
    if (bytesInPreparation > 0 && bytesInPreparation + entry.Bytes(0) > maxBytes) return true;
    bytesInPreparation += entry.Bytes(0);
    entry.PreparedHalvings = entry.Halvings;
    entry.Preparation = RunJob([source = entry.Source, halvings = entry.Halvings] {
      return std::make_shared<PreparedImage>(Prepare(source, halvings));
    });
  }
  return bytesInPreparation > 0;
}

// Returns the image, halved this many times. A halved image is encoded again, so that its large file can be freed.
ModelTextures::PreparedImage ModelTextures::Prepare(const Texture::Source& source, int halvings) {
  Image image = source();
  if (halvings == 0) return {std::move(image), source};
  const int width = Halved(image.Width, halvings), height = Halved(image.Height, halvings);
  while (image.Width > width && image.Width % 2 == 0 && image.Height % 2 == 0 && image.IsOpaque())
    image = Halved(image);
  Image halved = image.Width == width ? std::move(image) : Resized(image, width, height);
  image = {};
  const auto encoded =
      std::make_shared<const std::string>(halved.IsOpaque() ? EncodeJpg(halved, JPG_QUALITY) : EncodePng(halved));
  return {std::move(halved), [encoded] { return DecodeImage(*encoded); }};
}

}  // namespace plom
