/*
 * Fits the pictures of the models into one memory budget and brings them from worker threads to
 * the graphics device in small portions. IsReady() registers a texture in _textureEntries and
 * raises two flags. PrepareNextTextures() then forgets expired textures, decides how often the
 * largest must be halved, uploads finished jobs and starts new ones. The halvings are settled
 * before new jobs start, because a job gets a copy of its count. A texture that is already shown
 * can be halved again later, from the source that its last upload left in the entry.
 */
#include "ModelTextures.h"

#include "EngineLog.h"

namespace plom {
namespace {

// Limits the small textures that are uploaded in one frame. A larger texture is uploaded alone.
constexpr std::int64_t MAX_UPLOADED_BYTES_PER_FRAME = 2 << 20;
constexpr int JPG_QUALITY = 90;

int HalvedSize(int pixels, int times) { return std::max(1, pixels >> times); }

// Returns the image with half its width and height. The original must be opaque, with even width and height.
Image HalveImage(const Image& image) {
  constexpr std::size_t CHANNELS = 4;
  Image halvedImage;
  halvedImage.Width = image.Width / 2;
  halvedImage.Height = image.Height / 2;
  halvedImage.Rgba.resize(image.Rgba.size() / 4);
  const std::size_t bytesPerRow = static_cast<std::size_t>(image.Width) * CHANNELS;
  const std::uint8_t* sourceByte = image.Rgba.data();
  std::uint8_t* halvedByte = halvedImage.Rgba.data();
  // The inner loops move sourceByte over two source pixels for each pixel written, so it ends
  // behind the first row of a pair, and the step by bytesPerRow skips the second. The 2 in the sum
  // rounds: 10, 11, 11 and 11 give 45 / 4 = 11 instead of 10.
  for (int y = 0; y < halvedImage.Height; ++y, sourceByte += bytesPerRow)
    for (int x = 0; x < halvedImage.Width; ++x, sourceByte += CHANNELS)
      for (std::size_t c = 0; c < CHANNELS; ++c, ++sourceByte)
        *halvedByte++ = static_cast<std::uint8_t>(
            (sourceByte[0] + sourceByte[CHANNELS] + sourceByte[bytesPerRow] + sourceByte[bytesPerRow + CHANNELS] + 2) /
            4);
  return halvedImage;
}

}  // namespace

std::int64_t ModelTextures::TextureEntry::ByteCountAfterHalvings(int halvings) const {
  constexpr int BYTES_PER_PIXEL = 4;
  const std::int64_t pixelCount = static_cast<std::int64_t>(HalvedSize(Width, halvings)) * HalvedSize(Height, halvings);
  // For 256 × 256 pixels, this gives 262,144 * 4 / 3 = 349,525 bytes.
  return pixelCount * BYTES_PER_PIXEL * 4 / 3;  // the mipmaps need another third
}

bool ModelTextures::IsReady(const TexturePtr& texture) {
  if (!texture || !texture->PixelSource()) return true;
  const auto [foundEntry, isNewTexture] = _textureEntries.try_emplace(texture->UniqueId());
  if (isNewTexture) {
    foundEntry->second = {texture, texture->PixelSource(), texture->Width(), texture->Height()};
    _hasNewTextures = _hasPendingTextures = true;
  }
  return foundEntry->second.IsReady;
}

void ModelTextures::PrepareNextTextures() {
  if (!_hasPendingTextures) return;
  std::erase_if(_textureEntries, [](const auto& textureEntry) { return textureEntry.second.WeakTexture.expired(); });
  if (std::exchange(_hasNewTextures, false)) HalveLargestTextures();
  UploadPreparedTextures();
  _hasPendingTextures = StartTexturePreparations();
}

void ModelTextures::HalveLargestTextures() {
  // The reserve counts as used, so that decoding finds room. With 256 MiB, three textures of 4096
  // × 4096 and the reserve of 64 MiB need 320 MiB, and halving one of them once is enough.
  std::int64_t totalBytes = _bytesReservedForPreparation;
  std::vector<std::pair<std::int64_t, TextureEntry*>> entriesBySize;
  for (auto& [textureId, textureEntry] : _textureEntries) {
    entriesBySize.emplace_back(textureEntry.ByteCountAfterHalvings(textureEntry.RemainingHalvings), &textureEntry);
    totalBytes += entriesBySize.back().first;
  }
  std::ranges::make_heap(entriesBySize);
  while (totalBytes > _maxTotalTextureBytes && !entriesBySize.empty()) {
    std::ranges::pop_heap(entriesBySize);
    auto& [byteCount, textureEntry] = entriesBySize.back();
    const std::int64_t halvedByteCount = textureEntry->ByteCountAfterHalvings(textureEntry->RemainingHalvings + 1);
    // No other entry can shrink either, so the loop would never end.
    if (halvedByteCount == byteCount) return;  // even the largest texture is only one pixel
    ++textureEntry->RemainingHalvings;
    totalBytes -= byteCount - halvedByteCount;
    byteCount = halvedByteCount;
    std::ranges::push_heap(entriesBySize);
  }
}

void ModelTextures::UploadPreparedTextures() {
  std::int64_t uploadedBytes = 0;
  for (auto& [textureId, textureEntry] : _textureEntries) {
    if (!textureEntry.PreparationJob || !textureEntry.PreparationJob->IsDone()) continue;
    const std::int64_t byteCount = textureEntry.ByteCountAfterHalvings(textureEntry.PreparedHalvings);
    // The first upload of a frame passes whatever its size. Six textures of 256 × 256 take
    // 2,097,150 bytes and just fit; a seventh keeps its job and waits for the next frame.
    if (uploadedBytes > 0 && uploadedBytes + byteCount > MAX_UPLOADED_BYTES_PER_FRAME) return;
    uploadedBytes += byteCount;
    UploadTexture(textureEntry);
  }
}

// If a texture is damaged, it becomes white, so that its model can be shown.
void ModelTextures::UploadTexture(TextureEntry& textureEntry) {
  const auto preparationJob = std::exchange(textureEntry.PreparationJob, nullptr);
  const TexturePtr texture = textureEntry.WeakTexture.lock();
  if (!texture) return;
  textureEntry.IsReady = true;
  // More halvings may have been requested while the job ran: with 3 wanted and 1 prepared, 2
  // remain for a later job.
  textureEntry.RemainingHalvings -= textureEntry.PreparedHalvings;
  try {
    PreparedImage& preparedImage = *preparationJob->Result();
    // Copied first, because the next line moves the source away.
    textureEntry.Source = preparedImage.Source;
    texture->ReplaceImage(std::move(preparedImage.Pixels), std::move(preparedImage.Source));
  } catch (...) {
    WriteException(std::current_exception());
    textureEntry.RemainingHalvings = 0;
    texture->ReplaceImage(Image(1, 1, WHITE), {});
  }
  textureEntry.Width = texture->Width();
  textureEntry.Height = texture->Height();
}

// Prepares textures on other threads: as many as memory allows, but at least one. Returns false if no texture needs
// preparation.
bool ModelTextures::StartTexturePreparations() {
  std::int64_t bytesInPreparation = 0, readyBytes = 0;
  for (const auto& [textureId, textureEntry] : _textureEntries) {
    if (textureEntry.PreparationJob) bytesInPreparation += textureEntry.ByteCountAfterHalvings(0);
    if (textureEntry.IsReady) readyBytes += textureEntry.ByteCountAfterHalvings(0);
  }
  // Jobs may use what the ready textures leave, but no less than the reserve: of 256 MiB, 100 MiB
  // ready leave 156, while 230 MiB ready still allow 64.
  const std::int64_t maxBytesInPreparation = std::max(_bytesReservedForPreparation, _maxTotalTextureBytes - readyBytes);
  for (auto& [textureId, textureEntry] : _textureEntries) {
    if (textureEntry.PreparationJob || (textureEntry.IsReady && textureEntry.RemainingHalvings == 0)) continue;
    if (bytesInPreparation > 0 && bytesInPreparation + textureEntry.ByteCountAfterHalvings(0) > maxBytesInPreparation)
      return true;
    bytesInPreparation += textureEntry.ByteCountAfterHalvings(0);
    textureEntry.PreparedHalvings = textureEntry.RemainingHalvings;
    // The job owns copies, since its entry may change or be erased while it runs.
    textureEntry.PreparationJob = RunJob([source = textureEntry.Source, halvings = textureEntry.RemainingHalvings] {
      return std::make_shared<PreparedImage>(PrepareImage(source, halvings));
    });
  }
  return bytesInPreparation > 0;
}

// Returns the image, halved this many times. Encodes a halved image again, so that the file of the larger original can
// be freed.
ModelTextures::PreparedImage ModelTextures::PrepareImage(const Texture::Source& source, int halvings) {
  Image image = source();
  if (halvings == 0) return {std::move(image), source};
  const int halvedWidth = HalvedSize(image.Width, halvings), halvedHeight = HalvedSize(image.Height, halvings);
  // Exact halving goes on while both sides are even, and Resized() does the rest: 1000 × 600
  // pixels with 4 halvings become 125 × 75 here and then 62 × 37.
  while (image.Width > halvedWidth && image.Width % 2 == 0 && image.Height % 2 == 0 && image.IsOpaque())
    image = HalveImage(image);
  Image halvedImage = image.Width == halvedWidth ? std::move(image) : Resized(image, halvedWidth, halvedHeight);
  image = {};
  const auto encodedImage = std::make_shared<const std::string>(
      halvedImage.IsOpaque() ? EncodeJpg(halvedImage, JPG_QUALITY) : EncodePng(halvedImage));
  return {std::move(halvedImage), [encodedImage] { return DecodeImage(*encodedImage); }};
}

}  // namespace plom
