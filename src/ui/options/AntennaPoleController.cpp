/*
 * Edits a private copy of the pole settings and raises OnElevationPoleChanged with the whole copy
 * after each change by the user. The height is stored in metres but shown and typed in
 * centimetres. AddPoleEditor() creates the widgets and the controller, and Init() must follow to
 * fill them and connect the listeners.
 */
#include "AntennaPoleController.h"

#include "Localisation.h"
#include "TypedNumber.h"

namespace plom {

void AntennaPoleController::Init(const ElevationPole& pole, bool isExternalOnlyGnss) {
  // Stored first, because UpdateItemsActivity() and HeightText() read it.
  _pole = pole;
  PoleToggle->SetOnSilently(pole.IsEnabled);
  PoleToggle->ValueChanged.AddListener(this, &AntennaPoleController::OnPoleToggled);
  HeightInputField->EditEnded.AddListener(this, &AntennaPoleController::OnHeightTyped);
  UpdateItemsActivity(isExternalOnlyGnss);
  HeightInputField->SetTextSilently(HeightText());
}

void AntennaPoleController::OnPoleToggled(bool isEnabled) {
  _pole.IsEnabled = isEnabled;
  // Applies the same interactivity again, so that the height row follows the toggle.
  UpdateItemsActivity(_isInteractable);
  OnElevationPoleChanged.Invoke(_pole);
}

void AntennaPoleController::OnHeightTyped(const std::string& text) {
  // Ignores an unchanged text for two reasons: the text is rounded to centimetres, so parsing it would change the
  // stored height, and OnElevationPoleChanged resets the options for the height correction.
  const auto typedCentimetres = text == HeightText() ? std::nullopt : GetHeight(text);
  if (typedCentimetres) _pole.Height = *typedCentimetres / 100;
  // Also runs for rejected text, so the field returns to the stored height. A typed 1200 is
  // clamped to 1000, stored as 10 metres and shown as "1000 cm".
  HeightInputField->SetTextSilently(HeightText());
  if (typedCentimetres) OnElevationPoleChanged.Invoke(_pole);
}

void AntennaPoleController::UpdateItemsActivity(bool isInteractable) {
  _isInteractable = isInteractable;
  SetRowActive(PoleToggle->Object(), isInteractable);
  SetRowActive(*HeightInputField->Object().Parent(), isInteractable && _pole.IsEnabled);
}

// Rounds to whole centimetres: 1.804 metres gives "180 cm".
std::string AntennaPoleController::HeightText() const { return Format("{0:F0} cm", _pole.Height * 100); }

std::optional<float> AntennaPoleController::GetHeight(std::string text) {
  const auto typedCentimetres = ParseTypedNumber(std::move(text), "cm");
  if (!typedCentimetres) return {};
  return std::clamp(static_cast<float>(*typedCentimetres), 0.0f, MAX_POLE_HEIGTH);
}

AntennaPoleController& AddPoleEditor(SceneObject& list) {
  constexpr float FIELD_WIDTH = 120;
  auto& toggle = AddToggleRow(list, "PoleMode", Localise("OptionsMenu/PoleMode"));
  SceneObject& heightRow = AddRectangle(list, "PoleHeight");
  RectOf(heightRow).SetSizeDelta({0, TOUCH_TARGET_SIZE + SCREEN_SPACING});
  auto& caption = AddText(heightRow, "Caption", Localise("OptionsMenu/PoleHeight"), FormatOf(TextRole::Body));
  RectOf(caption.Object()).FillParent(0, 0, FIELD_WIDTH + SCREEN_SPACING, 0);
  auto& heightField = AddInputField(heightRow, "Height", "0 cm");
  heightField.AcceptedKind = InputField::Kind::Decimal;
  heightField.SelectsAllOnFocus = true;
  RectOf(heightField.Object()).PlaceAtAnchor({1, 0.5f}, {FIELD_WIDTH, TOUCH_TARGET_SIZE});
  // The controller is on the height row itself, but it disables the row as the parent of the input
  // field. The field must therefore stay a direct child of this row.
  auto& editor = heightRow.Add<AntennaPoleController>();
  editor.PoleToggle = &toggle;
  editor.HeightInputField = &heightField;
  return editor;
}

}  // namespace plom
