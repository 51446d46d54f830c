/*
 * Edits where the antenna is worn and its offset along three axes, with placement buttons, sliders
 * and a diagram. A drag on a slider raises an event with a ratio from -1 to 1, and
 * AntennaPositionController turns it into metres, stores it and shows the result in all widgets.
 * Only this last step moves the slider. Offsets are kept in the editor's axes and converted to the
 * stored axes when they enter or leave the controller. AddAntennaEditor() must connect all widgets
 * before Init() is called.
 */
#include "AntennaPositionController.h"

#include "Culture.h"
#include "Localisation.h"
#include "MeasurementUnits.h"

namespace plom {
namespace {

// One offset in metres for each placement, along the editor's axes: left, backwards and up. The
// order must match PLACEMENT_NAMES and the numbers of AntennaPlacement. For example, the first
// entry, for the pole, is 0.6 up, and the last, for the belt, is 0.4 down.
constexpr std::array<Vector3, 7> DEFAULT_OFFSETS{{{0, 0, 0.6f},
                                                  {0.2f, 0.4f, 0.5f},
                                                  {0, 0.25f, 0.4f},
                                                  {0.2f, 0.4f, 0.15f},
                                                  {0, 0, 0.1f},
                                                  {0.15f, 0.3f, -0.05f},
                                                  {0.25f, 0.35f, -0.4f}}};
// Indexed by axis. The diagram and the sliders share these colours, so a slider can be matched
// with its dot.
constexpr std::array<Colour, 3> AXIS_COLOURS{{{0.8f, 0.25f, 0.2f, 1}, {0.2f, 0.6f, 0.3f, 1}, ACCENT_COLOUR}};
constexpr float AXIS_LENGTH = 140;  // canvas units, in the diagram

// Convert an offset between the axes of the stored options and the editor's axes.
Vector3 ToEditorAxes(const Vector3& storedOffset) { return {-storedOffset.x, -storedOffset.z, storedOffset.y}; }
// The exact inverse of ToEditorAxes(), so change both together. Stored (1, 2, 3) becomes (-1, -3,
// 2) in the editor, and this function turns that back into (1, 2, 3).
Vector3 ToStoredAxes(const Vector3& editorOffset) { return {-editorOffset.x, editorOffset.z, -editorOffset.y}; }

std::string LengthText(float metres, MeasurementSystem system) {
  return system == MeasurementSystem::Metric ? FormatNumberForUser(metres * 100, "0.0") + " CM"
                                             : FormatNumberForUser(MeterToFeetConverter(metres), "0.0") + " '";
}

AntennaCoordinatesSystemController& AddOffsetDiagram(SceneObject& list) {
  constexpr float DIAGRAM_HEIGHT = 150, DOT_SIZE = 14;
  // Degrees. In the diagram, the axes for left, backwards and up lead sideways, into the picture, and up.
  constexpr std::array<float, 3> AXIS_ROTATIONS{-90, -45, 0};
  SceneObject& diagramArea = AddRectangle(list, "Diagram");
  RectOf(diagramArea).SetSizeDelta({0, DIAGRAM_HEIGHT});
  auto& diagram = diagramArea.Add<AntennaCoordinatesSystemController>();
  for (std::size_t i = 0; i < AXIS_ROTATIONS.size(); ++i) {
    SceneObject& axis = AddRectangle(diagramArea, "Axis");
    RectOf(axis).SetSizeDelta({2, AXIS_LENGTH});
    axis.SetLocalEuler({0, 0, AXIS_ROTATIONS[i]});
    auto& axisLine = axis.Add<ImageGraphic>();
    axisLine.SetTint(AXIS_COLOURS[i].WithAlpha(0.5f));
    axisLine.IsHittable = false;
    // The dot is a child of the rotated axis, so SetOffset() only has to change its y position to
    // move it along the line.
    auto& dot = AddImage(axis, "Dot", AXIS_COLOURS[i]);
    dot.SetSprite(DiscSprite());
    dot.IsHittable = false;
    RectOf(dot.Object()).SetSizeDelta(Vector2(DOT_SIZE));
    diagram.AxisDots[i] = &RectOf(dot.Object());
  }
  return diagram;
}

AntennaSliderController& AddAxisSlider(SceneObject& row, Colour colour) {
  constexpr float BAR_THICKNESS = 6, HANDLE_SIZE = 24, ARROW_SIZE = 18, ARROWS_WIDTH = 80;
  // This transparent area takes the touches for the whole slider. The visible parts are not
  // hittable, so they do not get in the way of a drag.
  auto& sliderArea = AddImage(row, "Slider", TRANSPARENT);
  // The side margins are half a handle wide, so the handle stays inside the row at both ends.
  RectOf(sliderArea.Object()).FillParent(HANDLE_SIZE / 2, 0, HANDLE_SIZE / 2, 18);
  const auto addBar = [&](const char* name, Colour tint) -> RectTransform& {
    auto& bar = AddImage(sliderArea.Object(), name, tint);
    bar.SetSprite(RoundedSprite(BAR_THICKNESS / 2));
    bar.IsHittable = false;
    return RectOf(bar.Object()).SetAnchors({0, 0.5f}, {1, 0.5f}).SetSizeDelta({0, BAR_THICKNESS});
  };
  addBar("Track", SEPARATOR_COLOUR);
  auto& slider = sliderArea.Object().Add<AntennaSliderController>();
  slider.Bar = &addBar("Bar", colour);
  SceneObject& arrows = AddRectangle(sliderArea.Object(), "Arrows");
  RectOf(arrows).SetSizeDelta({ARROWS_WIDTH, ARROW_SIZE});
  RectOf(AddIcon(arrows, "Left", ICON_BACK, colour).Object()).PlaceAtAnchor({0, 0.5f}, Vector2(ARROW_SIZE));
  RectOf(AddIcon(arrows, "Right", ICON_FORWARD, colour).Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ARROW_SIZE));
  slider.Arrows = &arrows;
  auto& handle = AddImage(sliderArea.Object(), "Handle", colour);
  handle.SetSprite(DiscSprite());
  handle.IsHittable = false;
  slider.Handle = &RectOf(handle.Object()).SetSizeDelta(Vector2(HANDLE_SIZE));
  slider.DragArea = &sliderArea.Object().Add<PointerGesture>();
  return slider;
}

}  // namespace

void AntennaSliderController::OnFirstFrame() {
  // Each press starts a new drag, whose direction is not known yet.
  DragArea->Pressed.AddListener(this, [this](const PointerEvent& pointer) {
    _dragStartPosition = pointer.Position;
    _isHorizontalDrag.reset();
  });
  DragArea->Moved.AddListener(this, &AntennaSliderController::PointerUpdated);
}

// Changes the value only in a horizontal drag. The direction is decided once and kept until the
// next press, so a vertical drag, for example to scroll, leaves the offset alone even if the
// finger later moves sideways.
void AntennaSliderController::PointerUpdated(const PointerEvent& pointer) {
  const Vector2 dragVector = pointer.Position - _dragStartPosition;
  const Rectangle sliderRectangle = RectOf(Object()).ScreenRectangle();
  // Waits until the drag is long enough to have a clear direction.
  if (!_isHorizontalDrag && glm::length(dragVector) < sliderRectangle.Size().y / 8) return;
  // A drag at exactly 45 degrees counts as vertical.
  if (!_isHorizontalDrag) _isHorizontalDrag = std::abs(dragVector.x) > std::abs(dragVector.y);
  // Adds the movement since the last event instead of using the finger's position, so the handle
  // does not jump to the finger. Half the width of the slider is a ratio of 1: on a slider 300
  // pixels wide, a movement of 15 pixels changes the ratio by 0.1.
  if (*_isHorizontalDrag)
    SetValue(_offsetRatio + (pointer.Position.x - pointer.PreviousPosition.x) / (sliderRectangle.Size().x / 2));
}

// Only reports the clamped value and does not store it. _offsetRatio changes when the listener
// answers with Show(), and the next movement is added to that ratio.
void AntennaSliderController::SetValue(float offsetRatio) {
  SliderValueChandedEvent.Invoke(std::clamp(offsetRatio, -1.0f, 1.0f));
}

void AntennaSliderController::Show(float offsetRatio, std::string text) {
  _offsetRatio = offsetRatio;
  // Maps the ratio from [-1, 1] to [0, 1] across the slider: -1 gives 0, 0 gives 0.5, and 0.5
  // gives 0.75.
  const float handleAnchorX = (1 + offsetRatio) / 2;
  // The bar reaches from the middle to the handle, on either side. The ratio 0.5 gives a bar from
  // 0.5 to 0.75, and -0.5 gives one from 0.25 to 0.5.
  Bar->SetAnchors({std::min(handleAnchorX, 0.5f), 0.5f}, {std::max(handleAnchorX, 0.5f), 0.5f});
  Handle->SetAnchors({handleAnchorX, 0.5f}, {handleAnchorX, 0.5f});
  // The arrows are a hint that appears only while the offset is exactly zero.
  Arrows->SetActive(offsetRatio == 0);
  ValueText->SetText(std::move(text));
}

// The largest offset moves a dot by half the length of the axis, 70 units, and a negative offset
// moves it the other way. Half of the largest offset gives 35 units.
void AntennaCoordinatesSystemController::SetOffset(const Vector3& metres) const {
  for (int i = 0; i < 3; ++i)
    AxisDots[i]->SetAnchoredPosition({0, AXIS_LENGTH / 2 * metres[i] / AntennaPositionController::MAX_OFFSETS[i]});
}

// Call this only once, because each call adds the listeners again.
void AntennaPositionController::Init(const AntennaPositionOffset& offset, MeasurementSystem measurementSystem,
                                     bool isExternalOnlyGnss) {
  _measurementSystem = measurementSystem;
  _selectedPlacement = offset.AntennaPlacement;
  // Fills in the defaults for all placements first, then replaces the one for the selected
  // placement with the saved offset. The placement must already be set, because SelectedOffset()
  // depends on it.
  _offsetsByPlacement = DEFAULT_OFFSETS;
  SelectedOffset() = ToEditorAxes(offset.Offset);
  for (std::size_t i = 0; i < PlacementButtons.size(); ++i)
    PlacementButtons[i]->Clicked.AddListener(this, [this, i] { UpdateStateButton(static_cast<AntennaPlacement>(i)); });
  Show();
  for (std::size_t axis = 0; axis < AxisSliders.size(); ++axis)
    AxisSliders[axis]->SliderValueChandedEvent.AddListener(
        this, [this, axis](float offsetRatio) { UpdateAntennaOffset(axis, offsetRatio); });
  UpdateItemsActivity(isExternalOnlyGnss);
}

// Changes only the texts. The offsets stay in metres, so no event is raised.
void AntennaPositionController::SetMeasurementSystem(MeasurementSystem system) {
  _measurementSystem = system;
  Show();
}

void AntennaPositionController::UpdateItemsActivity(bool isActive) {
  SetRowActive(Object(), isActive);
  for (const auto& slider : AxisSliders) slider->DragArea->SetEnabled(isActive);
}

AntennaPositionOffset AntennaPositionController::GetAntennaPositionOffset() const {
  return {ToStoredAxes(SelectedOffset()), _selectedPlacement};
}

// Each placement keeps its own offset while the editor exists, so returning to an earlier
// placement brings back the values set there. Listeners receive the new placement together with
// its offset.
void AntennaPositionController::UpdateStateButton(AntennaPlacement placement) {
  _selectedPlacement = placement;
  Show();
  OnAntennaPositionOffsetEvent.Invoke(GetAntennaPositionOffset());
}

void AntennaPositionController::UpdateAntennaOffset(std::size_t axis, float offsetRatio) {
  // Converts the ratio to metres: a ratio of -0.5 stores minus half of the largest offset for this
  // axis.
  SelectedOffset()[static_cast<int>(axis)] = MAX_OFFSETS[axis] * offsetRatio;
  Show();
  OnAntennaPositionOffsetEvent.Invoke(GetAntennaPositionOffset());
}

// Brings all widgets in line with the selected placement and its offset. It raises no event, so it
// can be called after any change without causing a loop.
void AntennaPositionController::Show() {
  for (std::size_t i = 0; i < PlacementButtons.size(); ++i) {
    const bool isSelected = i == static_cast<std::size_t>(_selectedPlacement);
    SceneObject& button = PlacementButtons[i]->Object();
    button.Get<ImageGraphic>()->SetTint(isSelected ? SELECTED_COLOUR : FIELD_COLOUR);
    button.FindChild("Tick")->SetActive(isSelected);
    TextFormat format = FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre);
    format.Size = 14;  // so that a long word fits
    format.Tint = TEXT_COLOUR;
    button.GetInChildren<TextGraphic>(true)->SetFormat(format);
  }
  for (int axis = 0; axis < 3; ++axis)
    AxisSliders[axis]->Show(SelectedOffset()[axis] / MAX_OFFSETS[axis],
                            LengthText(SelectedOffset()[axis], _measurementSystem));
  OffsetDiagram->SetOffset(SelectedOffset());
}

AntennaPositionController& AddAntennaEditor(SceneObject& list) {
  // The index of a name becomes the AntennaPlacement value in Init(), so keep the order of the
  // enum. Each name is also the end of a localisation key, such as "OptionsMenu/Belt".
  constexpr std::array<const char*, 7> PLACEMENT_NAMES{"Pole",       "ShoulderPole", "Head", "Shoulder",
                                                       "NearDevice", "VestPocket",   "Belt"};
  constexpr std::array<const char*, 3> AXIS_NAMES{"AxisX", "AxisY", "AxisZ"};
  constexpr float VALUE_WIDTH = 90;
  SceneObject& editorArea = AddRectangle(list, "Antenna");
  editorArea.Add<ListLayout>().Spacing = SCREEN_SPACING;
  auto& editor = editorArea.Add<AntennaPositionController>();
  AddText(editorArea, "Title", Localise("OptionsMenu/Antenna"), FormatOf(TextRole::Heading));
  SceneObject& placementGrid = AddRectangle(editorArea, "Places");
  auto& gridLayout = placementGrid.Add<GridLayout>();
  gridLayout.CellSize = {104, TOUCH_TARGET_SIZE};
  gridLayout.StretchesCells = true;
  gridLayout.Spacing = Vector2(SCREEN_SPACING);
  for (std::size_t i = 0; i < PLACEMENT_NAMES.size(); ++i) {
    auto& button = AddActionButton(placementGrid, PLACEMENT_NAMES[i],
                                   Localise(std::string("OptionsMenu/") + PLACEMENT_NAMES[i]), ButtonRole::Other);
    RectOf(button.Object().GetInChildren<TextGraphic>(true)->Object()).FillParent(2, 0, 2, 0);
    RectOf(AddIcon(button.Object(), "Tick", ICON_CHECK_MARK, ACCENT_COLOUR).Object())
        .PlaceAtAnchor({1, 1}, Vector2(16), {-2, -2});
    editor.PlacementButtons[i] = &button;
  }
  editor.OffsetDiagram = &AddOffsetDiagram(editorArea);
  for (std::size_t i = 0; i < AXIS_NAMES.size(); ++i) {
    SceneObject& row = AddRectangle(editorArea, AXIS_NAMES[i]);
    // The extra 18 units hold the caption and the value, and the rest is for the slider.
    // AddAxisSlider() leaves out the same 18 units, so change both together.
    RectOf(row).SetSizeDelta({0, TOUCH_TARGET_SIZE + 18});
    auto& caption =
        AddText(row, "Caption", Localise(std::string("OptionsMenu/") + AXIS_NAMES[i]), FormatOf(TextRole::Note));
    RectOf(caption.Object()).FillParent(0, TOUCH_TARGET_SIZE, VALUE_WIDTH, 0);
    auto& valueText = AddText(row, "Value", "", FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Right));
    RectOf(valueText.Object()).FillParent(VALUE_WIDTH, TOUCH_TARGET_SIZE, 0, 0);
    editor.AxisSliders[i] = &AddAxisSlider(row, AXIS_COLOURS[i]);
    // Must be set before Init(), because AntennaSliderController::Show() writes the offset into
    // this text.
    editor.AxisSliders[i]->ValueText = &valueText;
  }
  return editor;
}

}  // namespace plom
