// Keeps an object in front of the camera while its screen is visible. A swipe up moves the object away, a swipe down
// brings it closer.
#pragma once

#include "IArPlaneDetector.h"
#include "PointerGesture.h"
#include "Screens.h"

namespace plom {

class CameraTranslationControl : public Component {
 public:
  static constexpr float MIN_DISTANCE = 1, MAX_DISTANCE = 10;  // metres; limits for swipes

  // The widgets of this control. The screen that uses it handles the buttons.
  Ref<TextGraphic> DistanceText, DepthLabel, DepthText;
  Ref<PointerGesture> TouchArea;  // receives the swipes; set it before the first activation
  Ref<Button> NextButton, CloseButton;
  float SwipeSensitivity = 1;  // metres per centimetre on the screen

  void Initialize(const Ref<SceneObject>& targetObject, float distance);
  float Distance() const { return _distanceFromCamera; }
  void SetObjectDistance(float metres);
  void StopFollowingCamera();  // keeps the object in its place until the next swipe

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;

 private:
  void Swipe(const PointerEvent& pointer);
  void FollowCamera();
  void ShowObjectDepth();

  Ref<SceneObject> _movedObject;
  Ref<ISpatialIntersectionDetector> _surfaceDetector;  // may be null
  float _distanceFromCamera = MIN_DISTANCE;
  double _cameraFollowStartsAt = 0;  // the object follows the camera from this time on
};

// Adds the screen on which the user places an object. It is hidden at first.
CameraTranslationControl& AddPositionTranslationScreen(SceneObject& screen, std::string nextCaption);

}  // namespace plom
