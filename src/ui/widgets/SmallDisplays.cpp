#include "SmallDisplays.h"

#include "EngineLog.h"
#include "Phone.h"
#include "System.h"
#include "Task.h"

namespace plom {

void InfoRowController::SetFontSize(int size) {
  for (const auto& text : {KeyText, ValueText}) {
    TextFormat format = text->Format();
    format.Size = static_cast<float>(size);
    text->SetFormat(format);
  }
}

void InfoRowController::UpdateSize() { RunCoroutine(AsTask(Resize(this)), *this); }

Routine InfoRowController::Resize(Ref<InfoRowController> row) {
  constexpr float MARGIN = 16;
  co_yield EndOfFrame{};
  const float width = RectOf(row->Object()).Size().x * 0.5f - MARGIN;
  RectTransform& key = RectOf(row->KeyText->Object());
  RectTransform& value = RectOf(row->ValueText->Object());
  const float height = key.Size().y;
  key.SetSizeDelta({width, height});
  value.SetSizeDelta({width, height});
  value.SetAnchoredPosition({width, value.AnchoredPosition().y});
}

bool Hyperlink::Opens(std::string_view text) {
  const std::string lower = ToLowerInvariant(text);
  return lower.starts_with("http://") || lower.starts_with("https://");
}

void Hyperlink::OnFirstFrame() {
  _text = Object().GetInChildren<TextGraphic>();
  Object().GetInChildren<Button>()->Clicked.AddListener(this, &Hyperlink::OnClick);
  TextFormat format = _text->Format();
  format.Style = FontStyle::Italic;
  _text->SetFormat(format);
}

void Hyperlink::OnClick() {
  const std::string& text = _text->Text();
  if (Opens(text))
    CurrentPhone().System->OpenBrowser(Replace(text, " ", "%20"));
  else
    WriteLog(LogKind::Warning, Format("Text {0} is not a hyperlink", ToLowerInvariant(text)));
}

void DarkenedScreen::OnFirstFrame() { Object().Get<ImageGraphic>()->SetTint(DarknessColor); }

void PulsingController::StartFlashing() { RunCoroutine(AsTask(Flash(this)), *this); }

Routine PulsingController::Flash(Ref<PulsingController> controller) {
  co_yield Seconds{0.25};
  controller->Object().Get<TextGraphic>()->SetEnabled(true);
  co_yield Seconds{0.5};
  controller->Object().Get<TextGraphic>()->SetEnabled(false);
}

SceneObject& ScreenSpaceUiPanelController::Part(std::string_view path) const {
  SceneObject* part = Object().FindByPath(path);
  if (!part) throw std::logic_error("The panel has no " + std::string(path) + ".");
  return *part;
}

void ScreenSpaceUiPanelController::DisplayPhotoScreenTime(float seconds) {
  SceneObject& counter = Part(PHOTO_SCREEN_TIMER_COUNTER);
  const long rounded = std::lround(seconds);
  const std::string time = rounded == 0 ? "" : Format("{0}", rounded);
  if (counter.Get<TextGraphic>()->Text() == time) return;
  counter.Get<TextGraphic>()->SetText(time);
  counter.Get<PulsingController>()->StartFlashing();
}

void ScreenSpaceUiPanelController::ShowRecordingScreen(std::string text) {
  Part(RECORDING_SCREEN_STOP_MESSAGE).Get<TextGraphic>()->SetText(std::move(text));
  Part(RECORDING_SCREEN).SetActive(true);
}

void ScreenSpaceUiPanelController::DisplayRecordingScreenTime(std::int64_t ticks, bool flash) {
  constexpr std::int64_t TICKS_PER_SECOND = 10000000;
  SceneObject& counter = Part(RECORDING_SCREEN_TIMER_COUNTER);
  const std::int64_t seconds = ticks / TICKS_PER_SECOND;
  const std::string time = Format("{0:00}:{1:00}", seconds / 60 % 60, seconds % 60);
  auto& text = *counter.Get<TextGraphic>();
  if (text.Text() == time) return;
  flash ? counter.Get<PulsingController>()->StartFlashing() : text.SetEnabled(true);
  text.SetText(time);
}

}  // namespace plom
