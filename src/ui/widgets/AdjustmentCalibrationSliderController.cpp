#include "AdjustmentCalibrationSliderController.h"

#include <cmath>

#include "Canvas.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr int INITIAL_MARKS = 5;
constexpr float TICK_SPACING = 10;  // in canvas units, as all sizes below
constexpr float SHORT_TICK = 12, LONG_TICK = 24, TICK_WIDTH = 1.5f;
constexpr int TICKS_PER_LONG_TICK = 5;
constexpr float VERTICAL_SCALE_LEFT = -32, HORIZONTAL_SCALE_TOP = 16;  // from the centre
constexpr Vector2 VERTICAL_SIZE{80, 280}, HORIZONTAL_SIZE{280, 60};

// Adds a mark with its short and long ticks, which are all in a single graphic.
ScaleBounds& AddMark(SceneObject& container, bool isVertical) {
  auto& ticks = AddRectangle(container, "Mark").Add<MeshGraphic>();
  ticks.IsHittable = false;
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  const int count = static_cast<int>(AdjustmentCalibrationSliderController::SCALE_UNIT_HEIGHT / TICK_SPACING);
  for (int i = -count / 2; i < count / 2; ++i) {
    const float length = i % TICKS_PER_LONG_TICK == 0 ? LONG_TICK : SHORT_TICK;
    const float along = static_cast<float>(i) * TICK_SPACING;
    const auto firstVertex = static_cast<std::uint32_t>(vertices.size());
    for (const Vector2 corner : {Vector2(0, -1), {0, 1}, {1, 1}, {1, -1}}) {
      const float across = corner.x * length, position = along + corner.y * TICK_WIDTH / 2;
      vertices.push_back({isVertical ? Vector3(across, position, 0) : Vector3(position, -across, 0), {}, WHITE});
    }
    for (const std::uint32_t index : {0, 1, 2, 0, 2, 3}) indices.push_back(firstVertex + index);
  }
  ticks.SetTriangles(std::move(vertices), std::move(indices));
  return ticks.Object().Add<ScaleBounds>();
}

}  // namespace

void ScaleBounds::SetBounds(float middleBounds) {
  MiddleValue = middleBounds;
  LowerBound = middleBounds - HALF_HEIGHT;
  UpperBound = middleBounds + HALF_HEIGHT;
}

void SliderControl::OnEnabled() { Gesture->Moved.AddListener(this, &SliderControl::PointerUpdated); }
void SliderControl::OnDisabled() {
  if (Gesture) Gesture->Moved.RemoveListener(this, &SliderControl::PointerUpdated);
}

void SliderControl::PointerUpdated(const PointerEvent& pointer) {
  const Vector2 change = (pointer.Position - pointer.Previous) * Sensitivity;
  Value = std::clamp(Value + (SliderOrientation == Orientation::Vertical ? change.y : change.x), MinValue, MaxValue);
  SliderValueChandedEvent.Invoke(Value);
}

void AdjustmentCalibrationSliderController::Initialize(float initialValue) {
  SliderControl->Value = initialValue;
  SetScalesContainerPos(initialValue);
  BuildScale(initialValue);
  SliderControl->SliderValueChandedEvent.RemoveListeners(this);
  SliderControl->SliderValueChandedEvent.AddListener(this, &AdjustmentCalibrationSliderController::SliderValueChanged);
}

void AdjustmentCalibrationSliderController::SliderValueChanged(float value) {
  SetScalesContainerPos(value);
  ExtendScale(value);
  OnSliderValueChanged.Invoke(value);
}

void AdjustmentCalibrationSliderController::SetSliderValue(float value) {
  value = std::clamp(value, SliderControl->MinValue, SliderControl->MaxValue);
  SetScalesContainerPos(value);
  const float position = -value * ScaleSensitive;
  const bool isOnScale = !_scales.empty() && position >= _scales.front()->LowerBound + SCALE_UNIT_HEIGHT &&
                         position <= _scales.back()->UpperBound - SCALE_UNIT_HEIGHT;
  if (!isOnScale) BuildScale(value);
  SliderControl->Value = value;
  OnSliderValueChanged.Invoke(value);
}

void AdjustmentCalibrationSliderController::ResetSliderValue() {
  SliderControl->Value = 0;
  SetScalesContainerPos(0);
}

void AdjustmentCalibrationSliderController::SetScalesContainerPos(float value) {
  const float position = value * ScaleSensitive;
  const bool isVertical = SliderControl->SliderOrientation == SliderControl::Orientation::Vertical;
  ScalesContainer->SetAnchoredPosition(isVertical ? Vector2(VERTICAL_SCALE_LEFT, position)
                                                  : Vector2(position, HORIZONTAL_SCALE_TOP));
}

void AdjustmentCalibrationSliderController::BuildScale(float value) {
  for (const auto& scale : _scales)
    if (scale) Destroy(Ref<SceneObject>(&scale->Object()));
  _scales.clear();
  const float remainder = std::fmod(value, SCALE_UNIT_HEIGHT / ScaleSensitive);
  for (int i = -INITIAL_MARKS / 2; i <= INITIAL_MARKS / 2; ++i)
    CreateScale(SCALE_UNIT_HEIGHT * static_cast<float>(i) - ScaleSensitive * (value - remainder));
}

// Adds marks at both ends until the scale covers this value. A fast drag may need several of them in one frame.
void AdjustmentCalibrationSliderController::ExtendScale(float value) {
  const float position = -value * ScaleSensitive;
  while (position < _scales.front()->LowerBound + SCALE_UNIT_HEIGHT) {
    CreateScale(_scales.front()->MiddleValue - SCALE_UNIT_HEIGHT);
    std::rotate(_scales.begin(), _scales.end() - 1, _scales.end());
  }
  while (position > _scales.back()->UpperBound - SCALE_UNIT_HEIGHT)
    CreateScale(_scales.back()->MiddleValue + SCALE_UNIT_HEIGHT);
}

void AdjustmentCalibrationSliderController::CreateScale(float middleBounds) {
  ScaleBounds& scale = ScaleTemplate(ScalesContainer->Object());
  const bool isVertical = SliderControl->SliderOrientation == SliderControl::Orientation::Vertical;
  RectOf(scale.Object()).SetAnchoredPosition(isVertical ? Vector2(0, middleBounds) : Vector2(middleBounds, 0));
  scale.SetBounds(middleBounds);
  _scales.push_back(&scale);
}

AdjustmentCalibrationSliderController& AddEndlessSlider(SceneObject& parent, std::string name,
                                                        SliderControl::Orientation orientation,
                                                        float canvasUnitsPerValue, float largestValue) {
  const bool isVertical = orientation == SliderControl::Orientation::Vertical;
  SceneObject& panel = AddRoundedPanel(parent, std::move(name), Background::Glass).Object();
  RectOf(panel).SetSizeDelta(isVertical ? VERTICAL_SIZE : HORIZONTAL_SIZE);
  SceneObject& window = AddRectangle(panel, "Window");
  RectOf(window).Stretch();
  window.Add<Mask>();
  SceneObject& scales = AddRectangle(window, "Scales");
  auto& line = AddImage(panel, "Line", ACCENT_COLOUR);
  line.IsHittable = false;
  RectOf(line.Object()).SetSizeDelta(isVertical ? Vector2(VERTICAL_SIZE.x, 3) : Vector2(3, HORIZONTAL_SIZE.y));

  auto& control = panel.Add<SliderControl>();
  control.SliderOrientation = orientation;
  control.MinValue = -largestValue;
  control.MaxValue = largestValue;
  const Canvas* canvas = CanvasOf(parent);
  control.Sensitivity = 1 / (canvasUnitsPerValue * (canvas ? canvas->ScaleFactor() : 1));
  auto& slider = panel.Add<AdjustmentCalibrationSliderController>();
  slider.SliderControl = &control;
  slider.ScaleTemplate = [isVertical](SceneObject& container) -> ScaleBounds& {
    return AddMark(container, isVertical);
  };
  slider.ScalesContainer = &RectOf(scales);
  slider.ScaleSensitive = canvasUnitsPerValue;
  return slider;
}

}  // namespace plom
