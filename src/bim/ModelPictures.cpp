/*
 * Keeps the pictures of the models within _mostBytes by halving the largest ones, and makes them
 * in jobs. IsReady registers a picture, and Update then chooses sizes, shows finished work and
 * begins more. Each entry has the halvings that are wanted, those in work and those shown; a
 * picture is due for work while the wanted and the shown ones differ.
 */
#include "ModelPictures.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr std::int64_t MOST_BYTES_A_FRAME = 2 << 20;   // of small pictures that go to the device together
constexpr std::int64_t MOST_BYTES_AT_WORK = 96 << 20;  // of pictures that are being made; a larger one is made alone

// Never gives 0, so a picture of 5 × 1 pixels becomes 2 × 1.
int Halved(int pixels, int times) { return std::max(1, pixels >> times); }

Image MakeSmaller(const Texture::Source& source, int halvings) {
  Image image = source();
  return halvings == 0 ? image : Resized(image, Halved(image.Width, halvings), Halved(image.Height, halvings));
}

}  // namespace

std::int64_t ModelPictures::Entry::Bytes(int halvings) const {
  constexpr int PIXEL = 4;
  const std::int64_t pixels = static_cast<std::int64_t>(Halved(Width, halvings)) * Halved(Height, halvings);
  // Each smaller copy has a quarter of the pixels, and 1 + 1/4 + 1/16 and so on approaches 4/3. A
  // picture of 1024 × 1024 pixels thus counts as 5592405 bytes.
  return pixels * PIXEL * 4 / 3;  // with its smaller copies
}

bool ModelPictures::IsReady(const TexturePtr& picture) {
  if (!picture || !picture->OwnSource()) return true;
  const auto [known, isNew] = _entries.try_emplace(picture->Number());
  Entry& entry = known->second;
  if (isNew) {
    entry = {picture, picture->OwnSource(), picture->Width(), picture->Height()};
    _hasNew = _isBusy = true;
  }
  // Stays true while a shown picture is made again in another size.
  return entry.ShownHalvings.has_value();
}

void ModelPictures::Update() {
  if (!_isBusy) return;
  // Show relies on the picture being alive, so expired ones are removed first.
  std::erase_if(_entries, [](const auto& entry) { return entry.second.Picture.expired(); });
  if (std::exchange(_hasNew, false)) FitAll();
  ShowNext();
  _isBusy = BeginWork();
}

// Halves the largest picture until the sum fits. Halving both sides leaves about a quarter: with a
// limit of 3 MB, pictures of 4 MB and 1 MB end at 1 MB each.
void ModelPictures::FitAll() {
  std::int64_t all = 0;
  std::vector<std::pair<std::int64_t, Entry*>> bySize;
  for (auto& [number, entry] : _entries) {
    bySize.emplace_back(entry.Bytes(entry.Halvings), &entry);
    all += bySize.back().first;
  }
  std::ranges::make_heap(bySize);
  while (all > _mostBytes && !bySize.empty()) {
    // Moves the largest entry to the back, where it can be changed before push_heap sorts it in
    // again.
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

void ModelPictures::ShowNext() {
  std::int64_t shown = 0;
  for (auto& [number, entry] : _entries) {
    if (!entry.Work || !entry.Work->IsDone()) continue;
    shown += entry.Bytes(entry.WorkHalvings);
    // The first finished picture is shown whatever its size. After one of 1.5 MB, another of 1 MB
    // waits for a later frame.
    if (shown > MOST_BYTES_A_FRAME && shown > entry.Bytes(entry.WorkHalvings)) return;
    Show(entry);
  }
}

// Without a picture that cannot be had, the model stands all the same.
void ModelPictures::Show(Entry& entry) {
  const auto work = std::exchange(entry.Work, nullptr);
  const int halvings = entry.WorkHalvings;
  // Set before the result is used, so that a failed picture also counts as shown and nobody waits
  // for it.
  entry.ShownHalvings = halvings;
  const TexturePtr picture = entry.Picture.lock();
  try {
    picture->Replace(std::move(*work->Result()),
                     [source = entry.Source, halvings] { return MakeSmaller(source, halvings); });
  } catch (...) {
    WriteException(std::current_exception());
    picture->Replace(Image(1, 1, WHITE), {});
    // Makes the wanted and shown halvings equal, so BeginWork does not try the picture again, and
    // FitAll counts a single pixel.
    entry.Width = entry.Height = 1;
    entry.Halvings = 0;
    entry.ShownHalvings = 0;
  }
}

// False when there is nothing left to do.
bool ModelPictures::BeginWork() {
  std::int64_t atWork = 0;
  for (const auto& [number, entry] : _entries)
    if (entry.Work) atWork += entry.Bytes(0);
  for (auto& [number, entry] : _entries) {
    // A picture that was never shown has no value here, which differs from every number, so it is
    // due.
    if (entry.Work || entry.ShownHalvings == entry.Halvings) continue;
    atWork += entry.Bytes(0);
    if (atWork > MOST_BYTES_AT_WORK && atWork > entry.Bytes(0)) return true;
    // Remembered apart, because FitAll may change Halvings while the job runs. The picture is then
    // made once more.
    entry.WorkHalvings = entry.Halvings;
    entry.Work = RunJob([source = entry.Source, halvings = entry.Halvings] {
      return std::make_shared<Image>(MakeSmaller(source, halvings));
    });
  }
  // Also true while jobs are only running, so that Update keeps looking for their results.
  return atWork > 0;
}

}  // namespace plom
