/*
 * Small independent components for info rows, links, a dark overlay, and the timers of photos and
 * recordings. ScreenSpaceUiPanelController finds its displays by path and lets the
 * PulsingController on a timer flash each new time. Work that must wait runs in coroutines.
 */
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

void InfoRowController::UpdateSize() { RunCoroutine(AsTask(ResizeTexts(this)), *this); }

Routine InfoRowController::ResizeTexts(Ref<InfoRowController> row) {
  constexpr float TEXT_MARGIN = 16;
  // Waits until the end of the frame, so that the row's width is read after this frame's changes.
  co_yield EndOfFrame{};
  // In a row of 360 units, each text gets 360 * 0.5 - 16 = 164 units.
  const float textWidth = RectOf(row->Object()).Size().x * 0.5f - TEXT_MARGIN;
  RectTransform& keyRect = RectOf(row->KeyText->Object());
  RectTransform& valueRect = RectOf(row->ValueText->Object());
  const float textHeight = keyRect.Size().y;
  keyRect.SetSizeDelta({textWidth, textHeight});
  valueRect.SetSizeDelta({textWidth, textHeight});
  valueRect.SetAnchoredPosition({textWidth, valueRect.AnchoredPosition().y});
}

// Ignores upper and lower case, but the scheme must be at the very start: a leading space makes
// the result false.
bool Hyperlink::IsWebAddress(std::string_view text) {
  const std::string lowerCaseText = ToLowerInvariant(text);
  return lowerCaseText.starts_with("http://") || lowerCaseText.starts_with("https://");
}

// Needs a text and a button on this object or its children. The address is read only at the click,
// so the text may still change later.
void Hyperlink::OnFirstFrame() {
  _text = Object().GetInChildren<TextGraphic>();
  Object().GetInChildren<Button>()->Clicked.AddListener(this, &Hyperlink::OnClick);
  TextFormat format = _text->Format();
  format.Style = FontStyle::Italic;
  _text->SetFormat(format);
}

void Hyperlink::OnClick() {
  const std::string& text = _text->Text();
  if (IsWebAddress(text))
    CurrentPhone().System->OpenBrowser(Replace(text, " ", "%20"));
  else
    WriteLog(LogKind::Warning, Format("Text {0} is not a hyperlink", ToLowerInvariant(text)));
}

// The colour is applied once, so later changes of DarknessColor have no effect.
void DarkenedScreen::OnFirstFrame() { Object().Get<ImageGraphic>()->SetTint(DarknessColor); }

void PulsingController::StartFlashing() { RunCoroutine(AsTask(ShowTextBriefly(this)), *this); }

// One run takes 0.75 seconds, so it is over before the next one if the text changes once per
// second. The text is not hidden during the first delay.
Routine PulsingController::ShowTextBriefly(Ref<PulsingController> controller) {
  co_yield Seconds{0.25};
  controller->Object().Get<TextGraphic>()->SetEnabled(true);
  co_yield Seconds{0.5};
  controller->Object().Get<TextGraphic>()->SetEnabled(false);
}

// Throws if the path is wrong, so callers can use the result without a check.
SceneObject& ScreenSpaceUiPanelController::FindPanelObject(std::string_view path) const {
  SceneObject* panelObject = Object().FindByPath(path);
  if (!panelObject) throw std::logic_error("The panel has no " + std::string(path) + ".");
  return *panelObject;
}

void ScreenSpaceUiPanelController::DisplayPhotoScreenTime(float seconds) {
  SceneObject& timeDisplay = FindPanelObject(PHOTO_SCREEN_TIMER_COUNTER);
  // Rounds to the nearest second: 2.4 becomes 2, and 2.5 becomes 3.
  const long roundedSeconds = std::lround(seconds);
  const std::string timeText = roundedSeconds == 0 ? "" : Format("{0}", roundedSeconds);
  // May be called in each frame: only a new text starts another flash.
  if (timeDisplay.Get<TextGraphic>()->Text() == timeText) return;
  timeDisplay.Get<TextGraphic>()->SetText(timeText);
  timeDisplay.Get<PulsingController>()->StartFlashing();
}

void ScreenSpaceUiPanelController::ShowRecordingScreen(std::string text) {
  FindPanelObject(RECORDING_SCREEN_STOP_MESSAGE).Get<TextGraphic>()->SetText(std::move(text));
  FindPanelObject(RECORDING_SCREEN).SetActive(true);
}

void ScreenSpaceUiPanelController::DisplayRecordingScreenTime(std::int64_t ticks, bool flash) {
  constexpr std::int64_t TICKS_PER_SECOND = 10000000;
  SceneObject& timeDisplay = FindPanelObject(RECORDING_SCREEN_TIMER_COUNTER);
  const std::int64_t recordedSeconds = ticks / TICKS_PER_SECOND;
  // 7,540,000,000 ticks are 754 seconds, shown as 12:34. Full hours are dropped, so 3725 seconds
  // appear as 02:05.
  const std::string timeText = Format("{0:00}:{1:00}", recordedSeconds / 60 % 60, recordedSeconds % 60);
  auto& text = *timeDisplay.Get<TextGraphic>();
  if (text.Text() == timeText) return;
  // With flash, the routine enables the text after its delay, when the new time is already set.
  // Otherwise, the text is enabled here and stays visible.
  flash ? timeDisplay.Get<PulsingController>()->StartFlashing() : text.SetEnabled(true);
  text.SetText(timeText);
}

}  // namespace plom
