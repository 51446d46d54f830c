#include "AntennaPositionController.h"

#include "Localisation.h"

namespace plom {
namespace {

constexpr std::array<Vector3, 7> DEFAULT_OFFSETS{{{0, 0, 0.6f},
                                                  {0.2f, 0.4f, 0.5f},
                                                  {0, 0.25f, 0.4f},
                                                  {0.2f, 0.4f, 0.15f},
                                                  {0, 0, 0.1f},
                                                  {0.15f, 0.3f, -0.05f},
                                                  {0.25f, 0.35f, -0.4f}}};
constexpr float DIAGRAM_UNITS_PER_METRE = 26;

// Between the axes of the options and those of the editor.
Vector3 ToEditor(const Vector3& stored) { return {-stored.x, -stored.z, stored.y}; }
Vector3 ToStored(const Vector3& edited) { return {-edited.x, edited.z, -edited.y}; }

std::string LengthText(float metres, MeasurementSystem system) {
  constexpr float METRES_PER_FOOT = 0.3048f;
  return system == MeasurementSystem::Metric ? Format("{0:0.0} CM", metres * 100)
                                             : Format("{0:0.0} '", metres / METRES_PER_FOOT);
}

AntennaCoordinatesSystemController& AddDiagram(SceneObject& list) {
  constexpr float HEIGHT = 150, AXIS_LENGTH = 140, DOT_SIZE = 14;
  constexpr std::array<float, 3> TURNS{-90, -45, 0};  // degrees: sideways, into the picture, up
  constexpr std::array<Colour, 3> COLOURS{{{0.8f, 0.25f, 0.2f, 1}, {0.2f, 0.6f, 0.3f, 1}, ACCENT_COLOUR}};
  SceneObject& area = AddRectangle(list, "Diagram");
  RectOf(area).SetSizeDelta({0, HEIGHT});
  auto& diagram = area.Add<AntennaCoordinatesSystemController>();
  for (std::size_t i = 0; i < TURNS.size(); ++i) {
    SceneObject& axis = AddRectangle(area, "Axis");
    RectOf(axis).SetSizeDelta({2, AXIS_LENGTH});
    axis.SetLocalEuler({0, 0, TURNS[i]});
    auto& line = axis.Add<ImageGraphic>();
    line.SetTint(COLOURS[i].WithAlpha(0.5f));
    line.IsHit = false;
    auto& dot = AddImage(axis, "Dot", COLOURS[i]);
    dot.SetSprite(DiscSprite());
    dot.IsHit = false;
    RectOf(dot.Object()).SetSizeDelta(Vector2(DOT_SIZE));
    diagram.Dots[i] = &RectOf(dot.Object());
  }
  return diagram;
}

}  // namespace

void AntennaCoordinatesSystemController::SetOffset(const Vector3& metres) const {
  for (int i = 0; i < 3; ++i) Dots[i]->SetAnchoredPosition({0, DIAGRAM_UNITS_PER_METRE * metres[i]});
}

void AntennaPositionController::Init(const AntennaPositionOffset& offset, MeasurementSystem measurementSystem,
                                     bool isExternalOnlyGnss) {
  _measurementSystem = measurementSystem;
  _placement = offset.AntennaPlacement;
  _offsets = DEFAULT_OFFSETS;
  Offset() = ToEditor(offset.Offset);
  for (std::size_t i = 0; i < PositionButtons.size(); ++i)
    PositionButtons[i]->Clicked.AddListener(this, [this, i] { UpdateStateButton(static_cast<AntennaPlacement>(i)); });
  Show();
  for (std::size_t axis = 0; axis < AxisSliders.size(); ++axis)
    AxisSliders[axis]->ValueChanged.AddListener(this, [this, axis](float share) { UpdateAntennaOffset(axis, share); });
  UpdateItemsActivity(isExternalOnlyGnss);
}

void AntennaPositionController::UpdateItemsActivity(bool isActive) { SetRowActive(Object(), isActive); }

AntennaPositionOffset AntennaPositionController::GetAntennaPositionOffset() const {
  return {ToStored(Offset()), _placement};
}

void AntennaPositionController::UpdateStateButton(AntennaPlacement placement) {
  _placement = placement;
  Show();
  OnAntennaPositionOffsetEvent.Invoke(GetAntennaPositionOffset());
}

void AntennaPositionController::UpdateAntennaOffset(std::size_t axis, float share) {
  Offset()[static_cast<int>(axis)] = MAX_OFFSETS[axis] * share;
  Show();
  OnAntennaPositionOffsetEvent.Invoke(GetAntennaPositionOffset());
}

void AntennaPositionController::Show() {
  for (std::size_t i = 0; i < PositionButtons.size(); ++i) {
    const bool isChosen = i == static_cast<std::size_t>(_placement);
    SceneObject& button = PositionButtons[i]->Object();
    button.Get<ImageGraphic>()->SetTint(isChosen ? ACCENT_COLOUR : FIELD_COLOUR);
    TextFormat format = FormatOf(TextRole::Note, Ground::Sheet, TextAlignment::Centre);
    format.Tint = isChosen ? WHITE : TEXT_COLOUR;
    button.GetInChildren<TextGraphic>(true)->SetFormat(format);
  }
  for (int axis = 0; axis < 3; ++axis) {
    AxisSliders[axis]->SetValueSilently(Offset()[axis] / MAX_OFFSETS[axis]);
    AxisValues[axis]->SetText(LengthText(Offset()[axis], _measurementSystem));
  }
  CoordinateSystem->SetOffset(Offset());
}

AntennaPositionController& AddAntennaEditor(SceneObject& list) {
  constexpr std::array<const char*, 7> PLACES{"Pole",       "ShoulderPole", "Head", "Shoulder",
                                              "NearDevice", "VestPocket",   "Belt"};
  constexpr std::array<const char*, 3> AXES{"AxisX", "AxisY", "AxisZ"};
  constexpr float VALUE_WIDTH = 90;
  SceneObject& area = AddRectangle(list, "Antenna");
  area.Add<ListLayout>().Spacing = SCREEN_SPACING;
  auto& editor = area.Add<AntennaPositionController>();
  AddText(area, "Title", Localise("OptionsMenu/Antenna"), FormatOf(TextRole::Heading));
  SceneObject& places = AddRectangle(area, "Places");
  auto& grid = places.Add<GridLayout>();
  grid.CellSize = {104, TOUCH_SIZE};
  grid.Spacing = Vector2(SCREEN_SPACING);
  for (std::size_t i = 0; i < PLACES.size(); ++i)
    editor.PositionButtons[i] =
        &AddAction(places, PLACES[i], Localise(std::string("OptionsMenu/") + PLACES[i]), ButtonRole::Other);
  editor.CoordinateSystem = &AddDiagram(area);
  for (std::size_t i = 0; i < AXES.size(); ++i) {
    SceneObject& row = AddRectangle(area, AXES[i]);
    RectOf(row).SetSizeDelta({0, TOUCH_SIZE + 18});
    auto& caption = AddText(row, "Caption", Localise(std::string("OptionsMenu/") + AXES[i]), FormatOf(TextRole::Note));
    RectOf(caption.Object()).Stretch(0, TOUCH_SIZE, VALUE_WIDTH, 0);
    auto& value = AddText(row, "Value", "", FormatOf(TextRole::Note, Ground::Sheet, TextAlignment::Right));
    RectOf(value.Object()).Stretch(VALUE_WIDTH, TOUCH_SIZE, 0, 0);
    auto& slider = AddSlider(row, "Slider");
    slider.Minimum = -1;
    RectOf(slider.Object()).Stretch(12, 0, 12, 18);
    editor.AxisValues[i] = &value;
    editor.AxisSliders[i] = &slider;
  }
  return editor;
}

}  // namespace plom
