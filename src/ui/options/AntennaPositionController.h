// Where the receiver's antenna is carried: one of seven places, each moved by up to a few decimetres along three axes.
#pragma once

#include <array>

#include "ApplicationOptionsManager.h"
#include "Recognisers.h"
#include "Rows.h"

namespace plom {

// One axis of the offset. It follows a finger sideways, wherever it begins; one that scrolls the list changes nothing.
class AntennaSliderController : public Component {
 public:
  FloatEvent SliderValueChandedEvent;  // a share of the axis' limit, from -1 to 1
  Ref<PointerGesture> DragArea;
  Ref<RectTransform> Bar, Handle;  // the bar grows from the middle
  Ref<SceneObject> Arrows;         // at 0 they tell which way to drag
  Ref<TextGraphic> ValueText;

  void Show(float share, std::string text);  // without the event
  void SetValue(float share);

  void OnFirstFrame() override;

 private:
  void PointerUpdated(const PointerEvent& finger);
  float _value = 0;
  Vector2 _start{0};                // of the drag, in pixels
  std::optional<bool> _isSideways;  // once it is known
};

// The offset in a small picture: a dot on each axis.
class AntennaCoordinatesSystemController : public Component {
 public:
  std::array<Ref<RectTransform>, 3> Dots;  // on axes whose "up" is the axis
  void SetOffset(const Vector3& metres) const;
};

class AntennaPositionController : public Component {
 public:
  // Sideways, forwards and up: the editor's own axes, metres.
  static constexpr std::array<float, 3> MAX_OFFSETS{0.5f, 1.2f, 2.5f};
  AntennaPositionOffsetEvent OnAntennaPositionOffsetEvent;

  std::array<Ref<Button>, 7> PositionButtons;  // in the order of AntennaPlacement
  std::array<Ref<AntennaSliderController>, 3> AxisSliders;
  Ref<AntennaCoordinatesSystemController> CoordinateSystem;

  void Init(const AntennaPositionOffset& offset, MeasurementSystem measurementSystem, bool isExternalOnlyGnss);  // once
  void SetMeasurementSystem(MeasurementSystem system);
  void UpdateItemsActivity(bool isActive);
  AntennaPositionOffset GetAntennaPositionOffset() const;
  void UpdateStateButton(AntennaPlacement placement);

 private:
  void UpdateAntennaOffset(std::size_t axis, float share);
  Vector3& Offset() { return _offsets[static_cast<std::size_t>(_placement)]; }
  const Vector3& Offset() const { return _offsets[static_cast<std::size_t>(_placement)]; }
  void Show();

  std::array<Vector3, 7> _offsets;  // of each place while the editor is open
  AntennaPlacement _placement = AntennaPlacement::NearDevice;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
};

AntennaPositionController& AddAntennaEditor(SceneObject& list);

}  // namespace plom
