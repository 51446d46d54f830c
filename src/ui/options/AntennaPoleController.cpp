#include "AntennaPoleController.h"

#include "Localisation.h"
#include "TypedNumber.h"

namespace plom {

void AntennaPoleController::Init(const ElevationPole& pole, bool isExternalOnlyGnss) {
  _pole = pole;
  PoleEnableToggle->SetOnSilently(pole.IsEnabled);
  PoleEnableToggle->ValueChanged.AddListener(this, &AntennaPoleController::ModeChanged);
  HeightInputField->EditEnded.AddListener(this, &AntennaPoleController::HeightTyped);
  UpdateItemsActivity(isExternalOnlyGnss);
  HeightInputField->SetTextSilently(HeightText());
}

void AntennaPoleController::ModeChanged(bool isEnabled) {
  _pole.IsEnabled = isEnabled;
  UpdateItemsActivity(_isInteractable);
  OnElevationPoleChanged.Invoke(_pole);
}

void AntennaPoleController::HeightTyped(const std::string& text) {
  // A look at it costs no millimetres, and no other choice that hangs on the pole.
  const auto height = text == HeightText() ? std::nullopt : GetHeight(text);
  if (height) _pole.Height = *height / 100;
  HeightInputField->SetTextSilently(HeightText());
  if (height) OnElevationPoleChanged.Invoke(_pole);
}

void AntennaPoleController::UpdateItemsActivity(bool isInteractable) {
  _isInteractable = isInteractable;
  SetRowActive(PoleEnableToggle->Object(), isInteractable);
  SetRowActive(*HeightInputField->Object().Parent(), isInteractable && _pole.IsEnabled);
}

std::string AntennaPoleController::HeightText() const { return Format("{0:F0} cm", _pole.Height * 100); }

std::optional<float> AntennaPoleController::GetHeight(std::string text) {
  const auto height = ReadTypedNumber(std::move(text), "cm");
  if (!height) return {};
  return std::clamp(static_cast<float>(*height), 0.0f, MAX_POLE_HEIGTH);
}

AntennaPoleController& AddPoleEditor(SceneObject& list) {
  constexpr float FIELD_WIDTH = 120;
  auto& toggle = AddToggleRow(list, "PoleMode", Localise("OptionsMenu/PoleMode"));
  SceneObject& row = AddRectangle(list, "PoleHeight");
  RectOf(row).SetSizeDelta({0, TOUCH_SIZE + SCREEN_SPACING});
  auto& caption = AddText(row, "Caption", Localise("OptionsMenu/PoleHeight"), FormatOf(TextRole::Body));
  RectOf(caption.Object()).Stretch(0, 0, FIELD_WIDTH + SCREEN_SPACING, 0);
  auto& field = AddInputField(row, "Height", "0 cm");
  field.Accepts = InputField::Kind::Decimal;
  field.SelectsAllOnFocus = true;
  RectOf(field.Object()).Place({1, 0.5f}, {FIELD_WIDTH, TOUCH_SIZE});
  auto& editor = row.Add<AntennaPoleController>();
  editor.PoleEnableToggle = &toggle;
  editor.HeightInputField = &field;
  return editor;
}

}  // namespace plom
