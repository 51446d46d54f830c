// Carries an object in front of the camera while its screen is shown; a swipe up moves it away, one down brings it
// nearer.
#pragma once

#include "IArPlaneDetector.h"
#include "PointerGesture.h"
#include "Screens.h"

namespace plom {

class CameraTranslationControl : public Component {
 public:
  static constexpr float MIN_DISTANCE = 1, MAX_DISTANCE = 10;  // metres to which a swipe carries

  // The buttons do nothing by themselves.
  Ref<TextGraphic> DistanceValue, DepthLabel, DepthValue;
  Ref<PointerGesture> TouchArea;  // where swipes count, given before it is first shown
  Ref<Button> NextButton, CloseButton;
  float SwipeSensitivity = 1;  // metres a centimetre of the screen

  void Initialize(const Ref<SceneObject>& targetObject, float distance);
  float Distance() const { return _distance; }
  void SetDistance(float metres);
  void ReleaseTarget();  // where it is, until a finger drags it again

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;

 private:
  void Swipe(const PointerEvent& finger);
  void FollowCamera();
  void ShowDepth();

  Ref<SceneObject> _target;
  Ref<ISpatialIntersectionDetector> _intersections;  // or none
  float _distance = MIN_DISTANCE;
  double _followsFrom = 0;  // seconds
};

// Hidden at first.
CameraTranslationControl& AddPositionTranslation(SceneObject& screen, std::string nextCaption);

}  // namespace plom
