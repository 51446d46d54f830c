/*
 * Shows the size of the pit in a bubble with two buttons. The controller keeps a copy of the
 * configuration that it displayed last and writes the text again when the size or the measurement
 * system changes. BuildPitViewBubble() must set the text reference before OnCreated() runs.
 */
#include "PitViewBubbleController.h"

#include "Culture.h"
#include "MeasurementUnits.h"
#include "Screens.h"

namespace plom {

std::string PitSizeText(const PitViewConfiguration& pit, MeasurementSystem system) {
  const bool isImperial = system == MeasurementSystem::Imperial;
  const auto formatLength = [&](double metres) {
    return FormatNumberForUser(isImperial ? MeterToFeetConverter(metres) : metres, 1, 1) + (isImperial ? "'" : "m");
  };
  return formatLength(pit.Diameter) + " x " + formatLength(pit.Height);
}

void PitViewBubbleController::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  ShowPitSize();
}

// May be called before OnCreated(): the system is stored, and OnCreated() then writes the text
// with it.
void PitViewBubbleController::SetMeasurementSystem(MeasurementSystem system) {
  _measurementSystem = system;
  ShowPitSize();
}

void PitViewBubbleController::OnEveryFrame() {
  const PitViewConfiguration& pit = _pit->Configuration;
  // The position is left out, since the text does not contain it. Exact comparison works because
  // the displayed values are plain copies.
  if (pit.Diameter != _displayedConfiguration.Diameter || pit.Height != _displayedConfiguration.Height) ShowPitSize();
}

void PitViewBubbleController::ShowPitSize() {
  if (!_pit) return;  // _pit is null before OnCreated()
  _displayedConfiguration = _pit->Configuration;
  PitViewSizeValues->SetText(PitSizeText(_displayedConfiguration, _measurementSystem));
}

void BuildPitViewBubble(SceneObject& root) {
  auto& background = root.Add<ImageGraphic>();
  background.SetTint(GLASS_COLOUR);
  background.SetSprite(RoundedSprite(CORNER_RADIUS));
  auto& layout = root.Add<ListLayout>();
  layout.IsVertical = false;
  layout.InnerPadding = {SCREEN_MARGIN, 0, 0, 0};
  auto& bubble = root.Add<PitViewBubbleController>();
  auto& sizeText = AddText(root, "Size", "", FormatOf(TextRole::Heading, Background::Glass));
  // The fixed width keeps the buttons in place when the text changes. The same 130 is part of the
  // bubble's total width below, so change both together.
  sizeText.Object().Add<LayoutElement>().PreferredSize = {130, TOUCH_TARGET_SIZE};
  bubble.PitViewSizeValues = &sizeText;
  AddIconButton(root, "Configure", ICON_OPTIONS, Background::Glass)
      .Clicked.AddListener(&bubble, &PitViewBubbleController::PitViewConfigurationButtonClicked);
  AddIconButton(root, "ClosePit", ICON_CLOSE, Background::Glass)
      .Clicked.AddListener(&bubble, &PitViewBubbleController::CloseButtonClicked);
  RectOf(root).SetSizeDelta({SCREEN_MARGIN + 130 + 2 * TOUCH_TARGET_SIZE, TOUCH_TARGET_SIZE});
}

}  // namespace plom
