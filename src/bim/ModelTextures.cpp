#include "ModelTextures.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MOST_BYTES_A_FRAME = 2 << 20;  // of small pictures that go to the device together
constexpr int QUALITY = 90;

int Halved(int pixels, int times) { return std::max(1, pixels >> times); }

// The mean of each four pixels; of an opaque picture whose sides are even.
Image Halved(const Image& image) {
  constexpr std::size_t CHANNELS = 4;
  Image half;
  half.Width = image.Width / 2;
  half.Height = image.Height / 2;
  half.Rgba.resize(image.Rgba.size() / 4);
  const std::size_t row = static_cast<std::size_t>(image.Width) * CHANNELS;
  const std::uint8_t* from = image.Rgba.data();
  std::uint8_t* to = half.Rgba.data();
  for (int y = 0; y < half.Height; ++y, from += row)
    for (int x = 0; x < half.Width; ++x, from += CHANNELS)
      for (std::size_t c = 0; c < CHANNELS; ++c, ++from)
        *to++ = static_cast<std::uint8_t>((from[0] + from[CHANNELS] + from[row] + from[row + CHANNELS] + 2) / 4);
  return half;
}

}  // namespace

std::int64_t ModelTextures::Entry::Bytes(int halvings) const {
  constexpr int PIXEL = 4;
  const std::int64_t pixels = static_cast<std::int64_t>(Halved(Width, halvings)) * Halved(Height, halvings);
  return pixels * PIXEL * 4 / 3;  // with its smaller copies
}

bool ModelTextures::IsReady(const TexturePtr& picture) {
  if (!picture || !picture->PixelSource()) return true;
  const auto [known, isNew] = _entries.try_emplace(picture->Number());
  if (isNew) {
    known->second = {picture, picture->PixelSource(), picture->Width(), picture->Height()};
    _hasNew = _isBusy = true;
  }
  return known->second.IsReady;
}

void ModelTextures::Update() {
  if (!_isBusy) return;
  std::erase_if(_entries, [](const auto& entry) { return entry.second.Picture.expired(); });
  if (std::exchange(_hasNew, false)) FitAll();
  ShowNext();
  _isBusy = BeginWork();
}

void ModelTextures::FitAll() {
  std::int64_t all = _mostBytesAtWork;
  std::vector<std::pair<std::int64_t, Entry*>> bySize;
  for (auto& [number, entry] : _entries) {
    bySize.emplace_back(entry.Bytes(entry.Halvings), &entry);
    all += bySize.back().first;
  }
  std::ranges::make_heap(bySize);
  while (all > _mostBytes && !bySize.empty()) {
    std::ranges::pop_heap(bySize);
    auto& [bytes, entry] = bySize.back();
    const std::int64_t less = entry->Bytes(entry->Halvings + 1);
    if (less == bytes) return;  // all are single pixels
    ++entry->Halvings;
    all -= bytes - less;
    bytes = less;
    std::ranges::push_heap(bySize);
  }
}

void ModelTextures::ShowNext() {
  std::int64_t shown = 0;
  for (auto& [number, entry] : _entries) {
    if (!entry.Work || !entry.Work->IsDone()) continue;
    const std::int64_t bytes = entry.Bytes(entry.WorkHalvings);
    if (shown > 0 && shown + bytes > MOST_BYTES_A_FRAME) return;
    shown += bytes;
    Show(entry);
  }
}

// Without a picture that cannot be had, the model stands all the same.
void ModelTextures::Show(Entry& entry) {
  const auto work = std::exchange(entry.Work, nullptr);
  const TexturePtr picture = entry.Picture.lock();
  if (!picture) return;
  entry.IsReady = true;
  entry.Halvings -= entry.WorkHalvings;
  try {
    Made& made = *work->Result();
    entry.Source = made.Source;
    picture->Replace(std::move(made.Pixels), std::move(made.Source));
  } catch (...) {
    WriteException(std::current_exception());
    entry.Halvings = 0;
    picture->Replace(Image(1, 1, WHITE), {});
  }
  entry.Width = picture->Width();
  entry.Height = picture->Height();
}

// False when there is nothing left to do.
bool ModelTextures::BeginWork() {
  std::int64_t atWork = 0, standing = 0;
  for (const auto& [number, entry] : _entries) {
    if (entry.Work) atWork += entry.Bytes(0);
    if (entry.IsReady) standing += entry.Bytes(0);
  }
  const std::int64_t most = std::max(_mostBytesAtWork, _mostBytes - standing);
  for (auto& [number, entry] : _entries) {
    if (entry.Work || (entry.IsReady && entry.Halvings == 0)) continue;
    if (atWork > 0 && atWork + entry.Bytes(0) > most) return true;
    atWork += entry.Bytes(0);
    entry.WorkHalvings = entry.Halvings;
    entry.Work = RunJob(
        [source = entry.Source, halvings = entry.Halvings] { return std::make_shared<Made>(Make(source, halvings)); });
  }
  return atWork > 0;
}

// What has been halved no longer needs the large file that it came from.
ModelTextures::Made ModelTextures::Make(const Texture::Source& source, int halvings) {
  Image whole = source();
  if (halvings == 0) return {std::move(whole), source};
  const int width = Halved(whole.Width, halvings), height = Halved(whole.Height, halvings);
  while (whole.Width > width && whole.Width % 2 == 0 && whole.Height % 2 == 0 && whole.IsOpaque())
    whole = Halved(whole);
  Image small = whole.Width == width ? std::move(whole) : Resized(whole, width, height);
  whole = {};
  const auto file =
      std::make_shared<const std::string>(small.IsOpaque() ? EncodeJpg(small, QUALITY) : EncodePng(small));
  return {std::move(small), [file] { return DecodeImage(*file); }};
}

}  // namespace plom
