#include "VideosInHistoryCounter.h"

#include "Screens.h"

namespace plom {

void VideosInHistoryCounter::Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history) {
  if (!history) throw std::invalid_argument("[VideosInHistoryCounter]: Argument history is null");
  _uploadHistory = std::move(history);
  _uploadHistory->VideosCountChanged.AddListener(this, [this](int) { ShowCount(); });
  ShowCount();
}

void VideosInHistoryCounter::ShowCount() {
  const int count = _uploadHistory->VideosCountForActiveCompany();
  Indicator->SetActive(count != 0);
  Counter->SetText(std::to_string(count));
}

VideosInHistoryCounter& AddVideosInHistoryCounter(SceneObject& button) {
  constexpr float SIZE = 24;
  auto& disc = AddImage(button, "Badge", DANGER_COLOUR);
  disc.SetSprite(DiscSprite());
  disc.IsHittable = false;
  RectOf(disc.Object()).Place({1, 1}, Vector2(SIZE));
  auto& counter = button.Add<VideosInHistoryCounter>();
  TextFormat format = FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre);
  format.Tint = WHITE;
  auto& text = AddText(disc.Object(), "Number", "", format);
  RectOf(text.Object()).Stretch();
  counter.Counter = &text;
  counter.Indicator = &disc.Object();
  return counter;
}

}  // namespace plom
