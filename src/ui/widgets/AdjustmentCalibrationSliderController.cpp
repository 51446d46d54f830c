/*
 * Turns drags into a clamped value and shows it as a ruler that slides under a fixed line. A drag
 * reaches SliderControl through its gesture, changes Value there and raises an event;
 * AdjustmentCalibrationSliderController then moves the container, adds marks where the ruler would
 * run out, and passes the value on. A jump set from code rebuilds the marks instead if they do not
 * reach far enough. Positions on the ruler run against the value: the point under the line is
 * -value * ScaleSensitive. Initialize connects the two components, so it has to run before drags
 * can move the ruler.
 */
#include "AdjustmentCalibrationSliderController.h"

#include <cmath>

#include "Canvas.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr int INITIAL_MARK_COUNT = 5;
constexpr float TICK_SPACING = 10;  // in canvas units, as all sizes below
constexpr float SHORT_TICK_LENGTH = 12, LONG_TICK_LENGTH = 24, TICK_WIDTH = 1.5f;
constexpr int TICKS_PER_LONG_TICK = 5;
constexpr float VERTICAL_SCALE_LEFT = -32, HORIZONTAL_SCALE_TOP = 16;  // offsets from the slider's centre
constexpr Vector2 VERTICAL_SLIDER_SIZE{80, 280}, HORIZONTAL_SLIDER_SIZE{280, 60};

// Adds a mark with its short and long ticks, which are all in a single graphic.
ScaleBounds& AddScaleMark(SceneObject& container, bool isVertical) {
  auto& ticks = AddRectangle(container, "Mark").Add<MeshGraphic>();
  ticks.IsHittable = false;
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  const int tickCount = static_cast<int>(AdjustmentCalibrationSliderController::SCALE_UNIT_HEIGHT / TICK_SPACING);
  // Gives 20 ticks, at -100, -90 and so on up to 90. There is none at 100, because the next mark,
  // 200 units further, draws its own first tick there. The long ticks are at -100, -50, 0 and 50.
  for (int i = -tickCount / 2; i < tickCount / 2; ++i) {
    const float tickLength = i % TICKS_PER_LONG_TICK == 0 ? LONG_TICK_LENGTH : SHORT_TICK_LENGTH;
    const float tickPosition = static_cast<float>(i) * TICK_SPACING;
    const auto firstVertexIndex = static_cast<std::uint32_t>(vertices.size());
    for (const Vector2 corner : {Vector2(0, -1), {0, 1}, {1, 1}, {1, -1}}) {
      const float acrossScale = corner.x * tickLength, alongScale = tickPosition + corner.y * TICK_WIDTH / 2;
      // The horizontal case is a rotation of the vertical one, so the triangles keep their winding
      // and the same indices fit both.
      vertices.push_back(
          {isVertical ? Vector3(acrossScale, alongScale, 0) : Vector3(alongScale, -acrossScale, 0), {}, WHITE});
    }
    for (const std::uint32_t index : {0, 1, 2, 0, 2, 3}) indices.push_back(firstVertexIndex + index);
  }
  ticks.SetTriangles(std::move(vertices), std::move(indices));
  return ticks.Object().Add<ScaleBounds>();
}

}  // namespace

void ScaleBounds::SetBounds(float middleBounds) {
  MiddleValue = middleBounds;
  LowerBound = middleBounds - HALF_MARK_SPACING;
  UpperBound = middleBounds + HALF_MARK_SPACING;
}

void SliderControl::OnEnabled() { Gesture->Moved.AddListener(this, &SliderControl::PointerUpdated); }
void SliderControl::OnDisabled() {
  if (Gesture) Gesture->Moved.RemoveListener(this, &SliderControl::PointerUpdated);
}

void SliderControl::PointerUpdated(const PointerEvent& pointer) {
  const Vector2 valueChange = (pointer.Position - pointer.PreviousPosition) * Sensitivity;
  // Movement beyond a limit is dropped, not stored, so the value changes at once when the user
  // drags back.
  Value = std::clamp(Value + (SliderOrientation == Orientation::Vertical ? valueChange.y : valueChange.x), MinValue,
                     MaxValue);
  SliderValueChandedEvent.Invoke(Value);
}

void AdjustmentCalibrationSliderController::Initialize(float initialValue) {
  SliderControl->Value = initialValue;
  SetScalesContainerPos(initialValue);
  RebuildScaleAround(initialValue);
  // Without this, a second Initialize would leave two listeners, and each drag would raise
  // OnSliderValueChanged twice.
  SliderControl->SliderValueChandedEvent.RemoveListeners(this);
  SliderControl->SliderValueChandedEvent.AddListener(this, &AdjustmentCalibrationSliderController::SliderValueChanged);
}

void AdjustmentCalibrationSliderController::SliderValueChanged(float value) {
  SetScalesContainerPos(value);
  ExtendScaleTo(value);
  OnSliderValueChanged.Invoke(value);
}

void AdjustmentCalibrationSliderController::SetSliderValue(float value) {
  value = std::clamp(value, SliderControl->MinValue, SliderControl->MaxValue);
  SetScalesContainerPos(value);
  const float scalePosition = -value * ScaleSensitive;
  // The marks must reach at least 200 units past the line on both sides, more than the 140 units
  // that the panel shows there. Five marks around 0 span -500 to 500, so positions from -300 to
  // 300 need no rebuild.
  const bool isCoveredByMarks = !_scales.empty() && scalePosition >= _scales.front()->LowerBound + SCALE_UNIT_HEIGHT &&
                                scalePosition <= _scales.back()->UpperBound - SCALE_UNIT_HEIGHT;
  if (!isCoveredByMarks) RebuildScaleAround(value);
  SliderControl->Value = value;
  OnSliderValueChanged.Invoke(value);
}

void AdjustmentCalibrationSliderController::ResetSliderValue() {
  SliderControl->Value = 0;
  SetScalesContainerPos(0);
}

void AdjustmentCalibrationSliderController::SetScalesContainerPos(float value) {
  const float containerPosition = value * ScaleSensitive;
  const bool isVertical = SliderControl->SliderOrientation == SliderControl::Orientation::Vertical;
  ScalesContainer->SetAnchoredPosition(isVertical ? Vector2(VERTICAL_SCALE_LEFT, containerPosition)
                                                  : Vector2(containerPosition, HORIZONTAL_SCALE_TOP));
}

void AdjustmentCalibrationSliderController::RebuildScaleAround(float value) {
  for (const auto& mark : _scales)
    if (mark) Destroy(Ref<SceneObject>(&mark->Object()));
  _scales.clear();
  // Keeps the marks on multiples of 200, so that a rebuild does not shift the ticks. With
  // ScaleSensitive 4 and value 130, the offset is 30, and the marks are at -800, -600, -400, -200
  // and 0, around position -520 under the line.
  const float offsetFromMark = std::fmod(value, SCALE_UNIT_HEIGHT / ScaleSensitive);
  for (int i = -INITIAL_MARK_COUNT / 2; i <= INITIAL_MARK_COUNT / 2; ++i)
    CreateScale(SCALE_UNIT_HEIGHT * static_cast<float>(i) - ScaleSensitive * (value - offsetFromMark));
}

// Adds marks at the ends of the scale until it covers this value. A fast drag may need several marks in one frame.
void AdjustmentCalibrationSliderController::ExtendScaleTo(float value) {
  const float scalePosition = -value * ScaleSensitive;
  // With marks from -400 to 400 and position -320, the limit is -500 + 200 = -300, so a mark is
  // added at -600. The limit becomes -500, and the loop ends. _scales must not be empty here;
  // Initialize fills it before it adds the listener.
  while (scalePosition < _scales.front()->LowerBound + SCALE_UNIT_HEIGHT) {
    CreateScale(_scales.front()->MiddleValue - SCALE_UNIT_HEIGHT);
    // CreateScale appends the new mark, so it has to move to the front. Otherwise front() would
    // stay the same and the loop would not end.
    std::rotate(_scales.begin(), _scales.end() - 1, _scales.end());
  }
  while (scalePosition > _scales.back()->UpperBound - SCALE_UNIT_HEIGHT)
    CreateScale(_scales.back()->MiddleValue + SCALE_UNIT_HEIGHT);
}

void AdjustmentCalibrationSliderController::CreateScale(float middleBounds) {
  ScaleBounds& mark = ScaleTemplate(ScalesContainer->Object());
  const bool isVertical = SliderControl->SliderOrientation == SliderControl::Orientation::Vertical;
  RectOf(mark.Object()).SetAnchoredPosition(isVertical ? Vector2(0, middleBounds) : Vector2(middleBounds, 0));
  mark.SetBounds(middleBounds);
  _scales.push_back(&mark);
}

AdjustmentCalibrationSliderController& AddEndlessSlider(SceneObject& parent, std::string name,
                                                        SliderControl::Orientation orientation,
                                                        float canvasUnitsPerValue, float largestValue) {
  const bool isVertical = orientation == SliderControl::Orientation::Vertical;
  SceneObject& panel = AddRoundedPanel(parent, std::move(name), Background::Glass).Object();
  RectOf(panel).SetSizeDelta(isVertical ? VERTICAL_SLIDER_SIZE : HORIZONTAL_SLIDER_SIZE);
  SceneObject& scaleWindow = AddRectangle(panel, "Window");
  RectOf(scaleWindow).FillParent();
  scaleWindow.Add<Mask>();
  SceneObject& scaleContainer = AddRectangle(scaleWindow, "Scales");
  auto& valueLine = AddImage(panel, "Line", ACCENT_COLOUR);
  valueLine.IsHittable = false;
  RectOf(valueLine.Object())
      .SetSizeDelta(isVertical ? Vector2(VERTICAL_SLIDER_SIZE.x, 3) : Vector2(3, HORIZONTAL_SLIDER_SIZE.y));

  auto& sliderControl = panel.Add<SliderControl>();
  sliderControl.SliderOrientation = orientation;
  sliderControl.MinValue = -largestValue;
  sliderControl.MaxValue = largestValue;
  const Canvas* canvas = CanvasOf(parent);
  // Lets the scale follow the finger exactly: with 4 units per value and a scale factor of 2, a
  // drag of 8 pixels changes the value by 1, which moves the scale by 4 units, or 8 pixels.
  sliderControl.Sensitivity = 1 / (canvasUnitsPerValue * (canvas ? canvas->ScaleFactor() : 1));
  auto& slider = panel.Add<AdjustmentCalibrationSliderController>();
  slider.SliderControl = &sliderControl;
  slider.ScaleTemplate = [isVertical](SceneObject& container) -> ScaleBounds& {
    return AddScaleMark(container, isVertical);
  };
  slider.ScalesContainer = &RectOf(scaleContainer);
  slider.ScaleSensitive = canvasUnitsPerValue;
  return slider;
}

}  // namespace plom
