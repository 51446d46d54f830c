#include "PitViewConfigurationMenu.h"

#include "Culture.h"
#include "EngineLog.h"
#include "Localisation.h"
#include "MeasurementUnits.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float SMALLEST_DEPTH = 0.5f, LARGEST_DEPTH = 10, SMALLEST_DIAMETER = 0.5f, LARGEST_DIAMETER = 10;  // metres
constexpr float PANEL_WIDTH = 320, ROW_HEIGHT = TOUCH_SIZE;                                                  // units

}  // namespace

void PitViewTypeToggle::OnCreated() {
  ToggleButton->ValueChanged.AddListener(this, [this](bool isOn) {
    if (isOn) SetPitViewTypeRequested.Invoke(Type);
  });
}

std::string SliderValueText(float metres, MeasurementSystem system) {
  if (system == MeasurementSystem::Imperial) return Format("{0:F0}'", MeterToFeetConverter(metres));
  if (system != MeasurementSystem::Metric) throw std::out_of_range("There is no such system of measures.");
  return NumberForUser(metres, metres >= 10 ? "F0" : "F1") + "m";
}

void SliderValueDisplay::OnCreated() {
  Source->ValueChanged.AddListener(this, [this](float) { Show(); });
  Show();
}
void SliderValueDisplay::SetMeasurementSystem(MeasurementSystem system) {
  _system = system;
  Show();
}
void SliderValueDisplay::Show() { Text->SetText(SliderValueText(Source->Value(), _system)); }

void PitViewMenuController::OnCreated() {
  DepthSlider->ValueChanged.AddListener(this, [this](float value) { DepthValueChanged.Invoke(value); });
  DiameterSlider->ValueChanged.AddListener(this, [this](float value) { DiameterValueChanged.Invoke(value); });
  for (PitViewTypeToggle* toggle : Object().GetAllInChildren<PitViewTypeToggle>(true))
    toggle->SetPitViewTypeRequested.AddListener(this, [this](PitViewType type) { PitViewTypeChanged.Invoke(type); });
}

void PitViewMenuController::Initialize(float depth, float diameter, PitViewType initialType) {
  DepthSlider->SetValue(depth);
  DiameterSlider->SetValue(diameter);
  for (PitViewTypeToggle* toggle : Object().GetAllInChildren<PitViewTypeToggle>(true))
    toggle->ToggleButton->SetOnSilently(toggle->Type == initialType);
}

void PitViewMenuController::SetMeasurementSystem(MeasurementSystem system) {
  for (SliderValueDisplay* display : Object().GetAllInChildren<SliderValueDisplay>(true))
    display->SetMeasurementSystem(system);
}

void PitViewConfigurationMenuDispatcher::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  SceneGesture->Released.AddListener(this, [this](const PointerEvent&) { OnPitViewMovementRequested.Invoke(); });
}

void PitViewConfigurationMenuDispatcher::Initialize(PitViewType initialType) {
  _lastType = initialType;
  Orientation->OrientationChanged.AddListener(this, [this](SceneObject&) { SetUpMenu(); });
  SetUpMenu();
}

void PitViewConfigurationMenuDispatcher::SetUpMenu() {
  auto* const menu = Orientation->TryGetComponentFromMenu<PitViewMenuController>();
  if (!menu) return WriteLog(LogKind::Warning, "PitViewMenuController component wasn`t founded in this menu");
  const PitViewConfiguration pit = _pit->Configuration;
  const bool isNew = !menu->PitViewTypeChanged.HasListeners();  // else it was set up before the phone was turned
  _activeMenu = menu;
  menu->Initialize(pit.Height, pit.Diameter, _lastType);
  menu->SetMeasurementSystem(_system);
  if (!isNew) return;
  menu->DepthValueChanged.AddListener(this, [this](float depth) { _pit->Configuration.Height = depth; });
  menu->DiameterValueChanged.AddListener(this, [this](float diameter) { _pit->Configuration.Diameter = diameter; });
  menu->PitViewTypeChanged.AddListener(this, [this](PitViewType type) {
    _lastType = type;
    PitViewTypeChanged.Invoke(type);
  });
}

void PitViewConfigurationMenuDispatcher::SetMeasurementSystem(MeasurementSystem system) {
  _system = system;
  if (_activeMenu) _activeMenu->SetMeasurementSystem(system);
}

// ---- how it looks ----

namespace {

Slider& AddMeasure(SceneObject& panel, const char* name, const char* term, float smallest, float largest) {
  SceneObject& row = AddRectangle(panel, name);
  row.Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  constexpr float SIDE = 96;
  auto& caption = AddText(row, "Caption", Localise(term), FormatOf(TextRole::Note, Background::Glass));
  RectOf(caption.Object()).SetAnchors({0, 0}, {0, 1}).SetPivot({0, 0.5f}).SetSizeDelta({SIDE, 0});
  auto& value = AddText(row, "Value", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Right));
  RectOf(value.Object()).SetAnchors({1, 0}, {1, 1}).SetPivot({1, 0.5f}).SetSizeDelta({SIDE / 2, 0});
  auto& slider = AddSlider(row, "Slider");
  RectOf(slider.Object()).Stretch(SIDE, 0, SIDE / 2 + SCREEN_SPACING, 0);
  slider.Minimum = smallest;
  slider.Maximum = largest;
  auto& display = row.Add<SliderValueDisplay>();
  display.Source = &slider;
  display.Text = &value;
  return slider;
}

SceneObject& AddMenu(SceneObject& screen, const char* name, PitViewConfigurationMenuDispatcher& dispatcher) {
  SceneObject& panel = AddRoundedPanel(screen, name, Background::Glass).Object();
  auto& list = panel.Add<ListLayout>();
  list.Inside = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_SPACING, SCREEN_SPACING};
  list.Spacing = SCREEN_SPACING;
  panel.Add<ContentFitter>();
  auto& menu = panel.Add<PitViewMenuController>();

  SceneObject& types = AddRectangle(panel, "Types");
  auto& row = types.Add<ListLayout>();
  row.IsVertical = false;
  row.ExpandsWidth = true;
  auto& group = types.Add<ToggleGroup>();
  constexpr float CAPTION_LEFT = 32;
  for (const PitViewType type : {PitViewType::Cylinder, PitViewType::Pit, PitViewType::Portal}) {
    auto& toggle = AddToggle(types, ToText(type), Localise("PitView/" + ToText(type)));
    auto& caption = *toggle.Object().GetInChildren<TextGraphic>(true);
    TextFormat format = FormatOf(TextRole::Note, Background::Glass);
    format.Size = 13;  // three words in a row, also on a narrow phone
    caption.SetFormat(format);
    RectOf(caption.Object()).Stretch(CAPTION_LEFT, 0, 0, 0);
    toggle.Object().Add<LayoutElement>().PreferredSize = {CAPTION_LEFT + caption.PreferredSize().x + 4, ROW_HEIGHT};
    toggle.SetGroup(&group);
    auto& choice = toggle.Object().Add<PitViewTypeToggle>();
    choice.Type = type;
    choice.ToggleButton = &toggle;
  }
  menu.DepthSlider = &AddMeasure(panel, "Depth", "PitView/depth", SMALLEST_DEPTH, LARGEST_DEPTH);
  menu.DiameterSlider = &AddMeasure(panel, "Diameter", "PitView/diameter", SMALLEST_DIAMETER, LARGEST_DIAMETER);
  AddAction(panel, "Done", Localise("PitView/done"))
      .Clicked.AddListener(&dispatcher, &PitViewConfigurationMenuDispatcher::DoneButtonClicked);
  return panel;
}

}  // namespace

void BuildPitViewConfigurationMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  auto& area = AddImage(screen, "Area", CLEAR);  // takes the fingers beside the panel
  RectOf(area.Object()).Stretch();
  auto& dispatcher = root.Add<PitViewConfigurationMenuDispatcher>();
  dispatcher.SceneGesture = &area.Object().Add<PointerGesture>();
  SceneObject& upright = AddMenu(screen, "Portrait", dispatcher);
  RectOf(upright)
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({-2 * SCREEN_MARGIN, 0})
      .SetAnchoredPosition({0, SCREEN_MARGIN});
  SceneObject& lying = AddMenu(screen, "Landscape", dispatcher);
  RectOf(lying)
      .SetAnchors({1, 0.5f}, {1, 0.5f})
      .SetPivot({1, 0.5f})
      .SetSizeDelta({PANEL_WIDTH, 0})
      .SetAnchoredPosition({-SCREEN_MARGIN, 0});
  dispatcher.Orientation = &screen.Add<SwitchableOrientationController>(&upright, &lying);
}

}  // namespace plom
