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
  const int recordingCount = _uploadHistory->VideosCountForActiveCompany();
  Badge->SetActive(recordingCount != 0);
  CountText->SetText(std::to_string(recordingCount));
}

VideosInHistoryCounter& AddVideosInHistoryCounter(SceneObject& button) {
  constexpr float BADGE_SIZE = 24;
  auto& badge = AddImage(button, "Badge", DANGER_COLOUR);
  badge.SetSprite(DiscSprite());
  badge.IsHittable = false;
  RectOf(badge.Object()).PlaceAtAnchor({1, 1}, Vector2(BADGE_SIZE));
  auto& counter = button.Add<VideosInHistoryCounter>();
  TextFormat countFormat = FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre);
  countFormat.Tint = WHITE;
  auto& countText = AddText(badge.Object(), "Number", "", countFormat);
  RectOf(countText.Object()).FillParent();
  counter.CountText = &countText;
  counter.Badge = &badge.Object();
  return counter;
}

}  // namespace plom
