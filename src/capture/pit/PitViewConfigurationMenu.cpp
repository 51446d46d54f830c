/*
 * Shows and edits the depth, diameter and type of the pit. Both panels hold their own sliders and
 * toggles, and the dispatcher copies the shared ScenePit configuration into the panel that fits
 * the phone's orientation. Slider changes go back through the panel's events straight into that
 * configuration. A chosen type takes another path: from the toggle through the panel to the
 * dispatcher, which remembers it and raises PitViewTypeChanged, leaving the new pit object to its
 * listeners. After the build, Initialize must be called, because it fills the first panel and
 * connects it to the pit.
 */
#include "PitViewConfigurationMenu.h"

#include "Culture.h"
#include "EngineLog.h"
#include "Localisation.h"
#include "MeasurementUnits.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float MIN_DEPTH = 0.5f, MAX_DEPTH = 10, MIN_DIAMETER = 0.5f, MAX_DIAMETER = 10;  // metres
constexpr float PANEL_WIDTH = 320, ROW_HEIGHT = TOUCH_TARGET_SIZE;                         // canvas units

}  // namespace

void PitViewTypeToggle::OnCreated() {
  // A toggle also reports when it is switched off. Ignoring that report yields one request per
  // choice, although the choice switches off another toggle of the group.
  ToggleButton->ValueChanged.AddListener(this, [this](bool isOn) {
    if (isOn) SetPitViewTypeRequested.Invoke(Type);
  });
}

// Picks the number of decimals before it rounds. In metres, 9.87 gives "9.9m" and 12.3 gives
// "12m", while 9.97 is still below 10 and keeps its decimal. Feet are rounded to whole numbers: 3
// m is about 9.84 feet, so "10'".
std::string SliderValueText(float metres, MeasurementSystem system) {
  if (system == MeasurementSystem::Imperial) return Format("{0:F0}'", MeterToFeetConverter(metres));
  if (system != MeasurementSystem::Metric) throw std::out_of_range("There is no such system of measures.");
  return FormatNumberForUser(metres, metres >= 10 ? "F0" : "F1") + "m";
}

void SliderValueDisplay::OnCreated() {
  Source->ValueChanged.AddListener(this, [this](float) { ShowSliderValue(); });
  // Fills the text once, because it is built empty and the listener would leave it so until the
  // slider moves.
  ShowSliderValue();
}
void SliderValueDisplay::SetMeasurementSystem(MeasurementSystem system) {
  _measurementSystem = system;
  ShowSliderValue();
}
void SliderValueDisplay::ShowSliderValue() { Text->SetText(SliderValueText(Source->Value(), _measurementSystem)); }

void PitViewMenuController::OnCreated() {
  DepthSlider->ValueChanged.AddListener(this, [this](float value) { DepthValueChanged.Invoke(value); });
  DiameterSlider->ValueChanged.AddListener(this, [this](float value) { DiameterValueChanged.Invoke(value); });
  for (PitViewTypeToggle* toggle : Object().GetAllInChildren<PitViewTypeToggle>(true))
    toggle->SetPitViewTypeRequested.AddListener(this, [this](PitViewType type) { PitViewTypeChanged.Invoke(type); });
}

// Sets the toggles silently, so that filling the panel is not reported as a choice of the user.
// The sliders do raise their events, which also updates the texts beside them.
void PitViewMenuController::Initialize(float depth, float diameter, PitViewType initialType) {
  DepthSlider->SetValue(depth);
  DiameterSlider->SetValue(diameter);
  for (PitViewTypeToggle* toggle : Object().GetAllInChildren<PitViewTypeToggle>(true))
    toggle->ToggleButton->SetOnSilently(toggle->Type == initialType);
}

void PitViewMenuController::SetMeasurementSystem(MeasurementSystem system) {
  for (SliderValueDisplay* valueDisplay : Object().GetAllInChildren<SliderValueDisplay>(true))
    valueDisplay->SetMeasurementSystem(system);
}

void PitViewConfigurationMenuDispatcher::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  GestureBesidePanel->Released.AddListener(this, [this](const PointerEvent&) { OnPitViewMovementRequested.Invoke(); });
}

void PitViewConfigurationMenuDispatcher::Initialize(PitViewType initialType) {
  _selectedPitType = initialType;
  Orientation->OrientationChanged.AddListener(this, [this](SceneObject&) { SetUpActiveMenu(); });
  SetUpActiveMenu();
}

// Runs for the first panel and again after each turn of the phone. The values come from the pit
// and _selectedPitType, not from the panel shown before: a depth of 5 set in portrait is thus
// shown in landscape too.
void PitViewConfigurationMenuDispatcher::SetUpActiveMenu() {
  auto* const menu = Orientation->TryGetComponentFromMenu<PitViewMenuController>();
  if (!menu) return WriteLog(LogKind::Warning, "PitViewMenuController component wasn`t founded in this menu");
  const PitViewConfiguration pit = _pit->Configuration;
  // The listener added last below doubles as the mark of a finished setup. Adding the listeners
  // again on each turn would raise PitViewTypeChanged several times for one choice. A listener
  // added elsewhere to the panel's PitViewTypeChanged would make a new panel look set up and leave
  // its sliders without effect.
  const bool isFirstSetup = !menu->PitViewTypeChanged.HasListeners();  // false if this menu was already set up
  _activeMenu = menu;
  menu->Initialize(pit.Height, pit.Diameter, _selectedPitType);
  menu->SetMeasurementSystem(_measurementSystem);
  if (!isFirstSetup) return;
  // Connected after Initialize, so the first filling of a panel does not write to the pit.
  menu->DepthValueChanged.AddListener(this, [this](float depth) { _pit->Configuration.Height = depth; });
  menu->DiameterValueChanged.AddListener(this, [this](float diameter) { _pit->Configuration.Diameter = diameter; });
  menu->PitViewTypeChanged.AddListener(this, [this](PitViewType type) {
    _selectedPitType = type;
    PitViewTypeChanged.Invoke(type);
  });
}

void PitViewConfigurationMenuDispatcher::SetMeasurementSystem(MeasurementSystem system) {
  // Kept for the panel that is not active; SetUpActiveMenu passes it on when the phone is turned.
  _measurementSystem = system;
  if (_activeMenu) _activeMenu->SetMeasurementSystem(system);
}

// ---- functions that build the menu ----

namespace {

Slider& AddSliderRow(SceneObject& menuPanel, const char* name, const char* captionKey, float minimum, float maximum) {
  SceneObject& sliderRow = AddRectangle(menuPanel, name);
  sliderRow.Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  constexpr float CAPTION_WIDTH = 96;
  auto& caption = AddText(sliderRow, "Caption", Localise(captionKey), FormatOf(TextRole::Note, Background::Glass));
  RectOf(caption.Object()).SetAnchors({0, 0}, {0, 1}).SetPivot({0, 0.5f}).SetSizeDelta({CAPTION_WIDTH, 0});
  auto& valueText =
      AddText(sliderRow, "Value", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Right));
  RectOf(valueText.Object()).SetAnchors({1, 0}, {1, 1}).SetPivot({1, 0.5f}).SetSizeDelta({CAPTION_WIDTH / 2, 0});
  auto& slider = AddSlider(sliderRow, "Slider");
  RectOf(slider.Object()).FillParent(CAPTION_WIDTH, 0, CAPTION_WIDTH / 2 + SCREEN_SPACING, 0);
  slider.Minimum = minimum;
  slider.Maximum = maximum;
  auto& valueDisplay = sliderRow.Add<SliderValueDisplay>();
  valueDisplay.Source = &slider;
  valueDisplay.Text = &valueText;
  return slider;
}

SceneObject& AddPanel(SceneObject& screen, const char* name, PitViewConfigurationMenuDispatcher& dispatcher) {
  SceneObject& menuPanel = AddRoundedPanel(screen, name, Background::Glass).Object();
  auto& panelLayout = menuPanel.Add<ListLayout>();
  panelLayout.InnerPadding = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_SPACING, SCREEN_SPACING};
  panelLayout.Spacing = SCREEN_SPACING;
  menuPanel.Add<ContentFitter>();
  auto& menu = menuPanel.Add<PitViewMenuController>();

  SceneObject& typeRow = AddRectangle(menuPanel, "Types");
  auto& typeLayout = typeRow.Add<ListLayout>();
  typeLayout.IsVertical = false;
  typeLayout.ExpandsWidth = true;
  auto& toggleGroup = typeRow.Add<ToggleGroup>();
  constexpr float CAPTION_INDENT = 32;
  for (const PitViewType type : {PitViewType::Cylinder, PitViewType::Pit, PitViewType::Portal}) {
    auto& toggle = AddToggle(typeRow, ToText(type), Localise("PitView/" + ToText(type)));
    auto& caption = *toggle.Object().GetInChildren<TextGraphic>(true);
    TextFormat captionFormat = FormatOf(TextRole::Note, Background::Glass);
    captionFormat.Size = 13;  // small enough for three captions on a narrow phone
    caption.SetFormat(captionFormat);
    RectOf(caption.Object()).FillParent(CAPTION_INDENT, 0, 0, 0);
    // Measured after SetFormat, because the font size decides the caption's width. A caption 50
    // units wide gives a preferred width of 32 + 50 + 4 = 86.
    toggle.Object().Add<LayoutElement>().PreferredSize = {CAPTION_INDENT + caption.PreferredSize().x + 4, ROW_HEIGHT};
    toggle.SetGroup(&toggleGroup);
    auto& typeToggle = toggle.Object().Add<PitViewTypeToggle>();
    typeToggle.Type = type;
    typeToggle.ToggleButton = &toggle;
  }
  menu.DepthSlider = &AddSliderRow(menuPanel, "Depth", "PitView/depth", MIN_DEPTH, MAX_DEPTH);
  menu.DiameterSlider = &AddSliderRow(menuPanel, "Diameter", "PitView/diameter", MIN_DIAMETER, MAX_DIAMETER);
  AddActionButton(menuPanel, "Done", Localise("PitView/done"))
      .Clicked.AddListener(&dispatcher, &PitViewConfigurationMenuDispatcher::DoneButtonClicked);
  return menuPanel;
}

}  // namespace

void BuildPitViewConfigurationMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  auto& touchArea = AddImage(screen, "Area", TRANSPARENT);  // receives touches beside the panel
  RectOf(touchArea.Object()).FillParent();
  auto& dispatcher = root.Add<PitViewConfigurationMenuDispatcher>();
  dispatcher.GestureBesidePanel = &touchArea.Object().Add<PointerGesture>();
  SceneObject& portraitPanel = AddPanel(screen, "Portrait", dispatcher);
  // Spans the bottom of the screen with a margin on either side; the height of 0 is left to the
  // ContentFitter.
  RectOf(portraitPanel)
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({-2 * SCREEN_MARGIN, 0})
      .SetAnchoredPosition({0, SCREEN_MARGIN});
  SceneObject& landscapePanel = AddPanel(screen, "Landscape", dispatcher);
  RectOf(landscapePanel)
      .SetAnchors({1, 0.5f}, {1, 0.5f})
      .SetPivot({1, 0.5f})
      .SetSizeDelta({PANEL_WIDTH, 0})
      .SetAnchoredPosition({-SCREEN_MARGIN, 0});
  dispatcher.Orientation = &screen.Add<SwitchableOrientationController>(&portraitPanel, &landscapePanel);
}

}  // namespace plom
