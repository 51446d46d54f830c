// Small widgets that show texts and times.
#pragma once

#include <string>

#include "Button.h"
#include "Routine.h"

namespace plom {

// A row with a caption and its value.
class InfoRowController : public Component {
 public:
  Ref<TextGraphic> KeyText, ValueText;
  const std::string& Key() const { return KeyText->Text(); }
  const std::string& Value() const { return ValueText->Text(); }
  void SetKey(std::string key) { KeyText->SetText(std::move(key)); }
  void SetValue(std::string value) { ValueText->SetText(std::move(value)); }
  void SetFontSize(int size);
  void UpdateSize();  // at the end of this frame, gives each text half of the row's width

 private:
  static Routine ResizeTexts(Ref<InfoRowController> row);
};

// A text. If the text is a web address, a click opens the address in the browser.
class Hyperlink : public Component {
 public:
  static bool IsWebAddress(std::string_view text);
  void OnFirstFrame() override;
  void OnClick();

 private:
  Ref<TextGraphic> _text;
};

// An image that darkens the screen behind it.
class DarkenedScreen : public Component {
 public:
  Colour DarknessColor{0, 0, 0, 0.6f};
  void EnableDarkness() { Object().SetActive(true); }
  void DisableDarkness() { Object().SetActive(false); }
  void SwitchState() { Object().SetActive(!Object().IsActiveSelf()); }
  void OnFirstFrame() override;
};

// Shows the text of its object for half a second, after a short delay.
class PulsingController : public Component {
 public:
  void StartFlashing();

 private:
  static Routine ShowTextBriefly(Ref<PulsingController> controller);
};

// Shows the countdown before a photo, and the length of a recording. Each of these displays is a child object.
class ScreenSpaceUiPanelController : public Component {
 public:
  static constexpr const char* PHOTO_SCREEN = "PhotoScreen";
  static constexpr const char* PHOTO_SCREEN_TIMER_COUNTER = "PhotoScreen/Timer/TimerCounter";
  static constexpr const char* RECORDING_SCREEN = "RecordingScreen";
  static constexpr const char* RECORDING_SCREEN_TIMER_COUNTER = "RecordingScreen/Timer/TimerCounter";
  static constexpr const char* RECORDING_SCREEN_STOP_MESSAGE = "RecordingScreen/RecordingStopMessage";

  void ShowPhotoScreen() { FindPanelObject(PHOTO_SCREEN).SetActive(true); }
  void HidePhotoScreen() { FindPanelObject(PHOTO_SCREEN).SetActive(false); }
  void DisplayPhotoScreenTime(float seconds);
  void ShowRecordingScreen(std::string text);
  void HideRecordingScreen() { FindPanelObject(RECORDING_SCREEN).SetActive(false); }
  // Shows the length of the recording. A tick is 100 ns. With flash, each new time is visible only briefly.
  void DisplayRecordingScreenTime(std::int64_t ticks, bool flash);

 private:
  SceneObject& FindPanelObject(std::string_view path) const;
};

}  // namespace plom
