// Edits where the user carries the receiver's antenna: one of seven placements, each with an offset along three axes.
#pragma once

#include <array>

#include "ApplicationOptionsManager.h"
#include "Recognisers.h"
#include "Rows.h"

namespace plom {

// The slider for one axis of the offset. It follows a horizontal drag that starts anywhere on it. A vertical drag
// scrolls the list and does not change the value.
class AntennaSliderController : public Component {
 public:
  FloatEvent SliderValueChandedEvent;  // the new offset from -1 to 1, relative to the axis' maximum
  Ref<PointerGesture> DragArea;
  Ref<RectTransform> Bar, Handle;  // Bar reaches from the centre to Handle
  Ref<SceneObject> Arrows;         // show the drag directions while the value is 0
  Ref<TextGraphic> ValueText;

  void Show(float offsetRatio, std::string text);  // does not raise SliderValueChandedEvent
  void SetValue(float offsetRatio);                // only raises SliderValueChandedEvent; the listener calls Show()

  void OnFirstFrame() override;

 private:
  void PointerUpdated(const PointerEvent& pointer);
  float _offsetRatio = 0;
  Vector2 _dragStartPosition{0};          // pixels
  std::optional<bool> _isHorizontalDrag;  // empty until the drag's direction is clear
};

// A small diagram of the offset, with a dot on each axis.
class AntennaCoordinatesSystemController : public Component {
 public:
  std::array<Ref<RectTransform>, 3> AxisDots;  // children of the axes
  void SetOffset(const Vector3& metres) const;
};

class AntennaPositionController : public Component {
 public:
  // Maximum offsets in metres along the editor's axes: to the left, backwards and up.
  static constexpr std::array<float, 3> MAX_OFFSETS{0.5f, 1.2f, 2.5f};
  AntennaPositionOffsetEvent OnAntennaPositionOffsetEvent;

  std::array<Ref<Button>, 7> PlacementButtons;  // in the order of AntennaPlacement
  std::array<Ref<AntennaSliderController>, 3> AxisSliders;
  Ref<AntennaCoordinatesSystemController> OffsetDiagram;

  // Shows this offset and adds the listeners. Call this only once.
  void Init(const AntennaPositionOffset& offset, MeasurementSystem measurementSystem, bool isExternalOnlyGnss);
  void SetMeasurementSystem(MeasurementSystem system);
  void UpdateItemsActivity(bool isActive);  // enables or disables the editor
  AntennaPositionOffset GetAntennaPositionOffset() const;
  void UpdateStateButton(AntennaPlacement placement);  // selects this placement, like a tap on its button

 private:
  void UpdateAntennaOffset(std::size_t axis, float offsetRatio);
  Vector3& SelectedOffset() { return _offsetsByPlacement[static_cast<std::size_t>(_selectedPlacement)]; }
  const Vector3& SelectedOffset() const { return _offsetsByPlacement[static_cast<std::size_t>(_selectedPlacement)]; }
  void Show();  // shows the selected placement and its offset

  std::array<Vector3, 7> _offsetsByPlacement;  // keeps the user's offset when the placement changes
  AntennaPlacement _selectedPlacement = AntennaPlacement::NearDevice;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
};

AntennaPositionController& AddAntennaEditor(SceneObject& list);

}  // namespace plom
