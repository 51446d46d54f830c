#include "AntennaPositionController.h"

#include "Culture.h"
#include "Localisation.h"
#include "MeasurementUnits.h"

namespace plom {
namespace {

constexpr std::array<Vector3, 7> DEFAULT_OFFSETS{{{0, 0, 0.6f},
                                                  {0.2f, 0.4f, 0.5f},
                                                  {0, 0.25f, 0.4f},
                                                  {0.2f, 0.4f, 0.15f},
                                                  {0, 0, 0.1f},
                                                  {0.15f, 0.3f, -0.05f},
                                                  {0.25f, 0.35f, -0.4f}}};
constexpr std::array<Colour, 3> AXIS_COLOURS{{{0.8f, 0.25f, 0.2f, 1}, {0.2f, 0.6f, 0.3f, 1}, ACCENT_COLOUR}};
constexpr float AXIS_LENGTH = 140;  // canvas units, in the diagram

// Convert between the axes of the stored options and those of the editor.
Vector3 ToEditor(const Vector3& inOptions) { return {-inOptions.x, -inOptions.z, inOptions.y}; }
Vector3 ToOptions(const Vector3& inEditor) { return {-inEditor.x, inEditor.z, -inEditor.y}; }

std::string LengthText(float metres, MeasurementSystem system) {
  return system == MeasurementSystem::Metric ? NumberForUser(metres * 100, "0.0") + " CM"
                                             : NumberForUser(MeterToFeetConverter(metres), "0.0") + " '";
}

AntennaCoordinatesSystemController& AddDiagram(SceneObject& list) {
  constexpr float HEIGHT = 150, DOT_SIZE = 14;
  constexpr std::array<float, 3> ROTATIONS{-90, -45, 0};  // degrees, in the diagram: sideways, into the picture, up
  SceneObject& area = AddRectangle(list, "Diagram");
  RectOf(area).SetSizeDelta({0, HEIGHT});
  auto& diagram = area.Add<AntennaCoordinatesSystemController>();
  for (std::size_t i = 0; i < ROTATIONS.size(); ++i) {
    SceneObject& axis = AddRectangle(area, "Axis");
    RectOf(axis).SetSizeDelta({2, AXIS_LENGTH});
    axis.SetLocalEuler({0, 0, ROTATIONS[i]});
    auto& line = axis.Add<ImageGraphic>();
    line.SetTint(AXIS_COLOURS[i].WithAlpha(0.5f));
    line.IsHittable = false;
    auto& dot = AddImage(axis, "Dot", AXIS_COLOURS[i]);
    dot.SetSprite(DiscSprite());
    dot.IsHittable = false;
    RectOf(dot.Object()).SetSizeDelta(Vector2(DOT_SIZE));
    diagram.Dots[i] = &RectOf(dot.Object());
  }
  return diagram;
}

AntennaSliderController& AddAxisSlider(SceneObject& row, Colour colour) {
  constexpr float THICKNESS = 6, HANDLE_SIZE = 24, ARROW_SIZE = 18, ARROWS_WIDTH = 80;
  auto& area = AddImage(row, "Slider", CLEAR);
  RectOf(area.Object()).Stretch(HANDLE_SIZE / 2, 0, HANDLE_SIZE / 2, 18);
  const auto addBar = [&](const char* name, Colour tint) -> RectTransform& {
    auto& bar = AddImage(area.Object(), name, tint);
    bar.SetSprite(RoundedSprite(THICKNESS / 2));
    bar.IsHittable = false;
    return RectOf(bar.Object()).SetAnchors({0, 0.5f}, {1, 0.5f}).SetSizeDelta({0, THICKNESS});
  };
  addBar("Track", LINE_COLOUR);
  auto& slider = area.Object().Add<AntennaSliderController>();
  slider.Bar = &addBar("Bar", colour);
  SceneObject& arrows = AddRectangle(area.Object(), "Arrows");
  RectOf(arrows).SetSizeDelta({ARROWS_WIDTH, ARROW_SIZE});
  RectOf(AddIcon(arrows, "Left", ICON_BACK, colour).Object()).Place({0, 0.5f}, Vector2(ARROW_SIZE));
  RectOf(AddIcon(arrows, "Right", ICON_FORWARD, colour).Object()).Place({1, 0.5f}, Vector2(ARROW_SIZE));
  slider.Arrows = &arrows;
  auto& handle = AddImage(area.Object(), "Handle", colour);
  handle.SetSprite(DiscSprite());
  handle.IsHittable = false;
  slider.Handle = &RectOf(handle.Object()).SetSizeDelta(Vector2(HANDLE_SIZE));
  slider.DragArea = &area.Object().Add<PointerGesture>();
  return slider;
}

}  // namespace

void AntennaSliderController::OnFirstFrame() {
  DragArea->Pressed.AddListener(this, [this](const PointerEvent& pointer) {
    _dragStart = pointer.Position;
    _isHorizontalDrag.reset();
  });
  DragArea->Moved.AddListener(this, &AntennaSliderController::PointerUpdated);
}

void AntennaSliderController::PointerUpdated(const PointerEvent& pointer) {
  const Vector2 movement = pointer.Position - _dragStart;
  const Rectangle track = RectOf(Object()).ScreenRectangle();
  if (!_isHorizontalDrag && glm::length(movement) < track.Size().y / 8) return;  // too short to know the direction
  if (!_isHorizontalDrag) _isHorizontalDrag = std::abs(movement.x) > std::abs(movement.y);
  if (*_isHorizontalDrag) SetValue(_value + (pointer.Position.x - pointer.Previous.x) / (track.Size().x / 2));
}

void AntennaSliderController::SetValue(float share) { SliderValueChandedEvent.Invoke(std::clamp(share, -1.0f, 1.0f)); }

void AntennaSliderController::Show(float share, std::string text) {
  _value = share;
  const float place = (1 + share) / 2;
  Bar->SetAnchors({std::min(place, 0.5f), 0.5f}, {std::max(place, 0.5f), 0.5f});
  Handle->SetAnchors({place, 0.5f}, {place, 0.5f});
  Arrows->SetActive(share == 0);
  ValueText->SetText(std::move(text));
}

void AntennaCoordinatesSystemController::SetOffset(const Vector3& metres) const {
  for (int i = 0; i < 3; ++i)
    Dots[i]->SetAnchoredPosition({0, AXIS_LENGTH / 2 * metres[i] / AntennaPositionController::MAX_OFFSETS[i]});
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
    AxisSliders[axis]->SliderValueChandedEvent.AddListener(
        this, [this, axis](float share) { UpdateAntennaOffset(axis, share); });
  UpdateItemsActivity(isExternalOnlyGnss);
}

void AntennaPositionController::SetMeasurementSystem(MeasurementSystem system) {
  _measurementSystem = system;
  Show();
}

void AntennaPositionController::UpdateItemsActivity(bool isActive) {
  SetRowActive(Object(), isActive);
  for (const auto& slider : AxisSliders) slider->DragArea->SetEnabled(isActive);
}

AntennaPositionOffset AntennaPositionController::GetAntennaPositionOffset() const {
  return {ToOptions(Offset()), _placement};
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
    const bool isSelected = i == static_cast<std::size_t>(_placement);
    SceneObject& button = PositionButtons[i]->Object();
    button.Get<ImageGraphic>()->SetTint(isSelected ? SELECTED_COLOUR : FIELD_COLOUR);
    button.FindChild("Tick")->SetActive(isSelected);
    TextFormat format = FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre);
    format.Size = 14;  // so that a long word fits
    format.Tint = TEXT_COLOUR;
    button.GetInChildren<TextGraphic>(true)->SetFormat(format);
  }
  for (int axis = 0; axis < 3; ++axis)
    AxisSliders[axis]->Show(Offset()[axis] / MAX_OFFSETS[axis], LengthText(Offset()[axis], _measurementSystem));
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
  grid.StretchesCells = true;
  grid.Spacing = Vector2(SCREEN_SPACING);
  for (std::size_t i = 0; i < PLACES.size(); ++i) {
    auto& button = AddAction(places, PLACES[i], Localise(std::string("OptionsMenu/") + PLACES[i]), ButtonRole::Other);
    RectOf(button.Object().GetInChildren<TextGraphic>(true)->Object()).Stretch(2, 0, 2, 0);
    RectOf(AddIcon(button.Object(), "Tick", ICON_TICK, ACCENT_COLOUR).Object()).Place({1, 1}, Vector2(16), {-2, -2});
    editor.PositionButtons[i] = &button;
  }
  editor.CoordinateSystem = &AddDiagram(area);
  for (std::size_t i = 0; i < AXES.size(); ++i) {
    SceneObject& row = AddRectangle(area, AXES[i]);
    RectOf(row).SetSizeDelta({0, TOUCH_SIZE + 18});
    auto& caption = AddText(row, "Caption", Localise(std::string("OptionsMenu/") + AXES[i]), FormatOf(TextRole::Note));
    RectOf(caption.Object()).Stretch(0, TOUCH_SIZE, VALUE_WIDTH, 0);
    auto& value = AddText(row, "Value", "", FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Right));
    RectOf(value.Object()).Stretch(VALUE_WIDTH, TOUCH_SIZE, 0, 0);
    editor.AxisSliders[i] = &AddAxisSlider(row, AXIS_COLOURS[i]);
    editor.AxisSliders[i]->ValueText = &value;
  }
  return editor;
}

}  // namespace plom
