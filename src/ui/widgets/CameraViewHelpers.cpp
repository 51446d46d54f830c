/*
 * Shows hints while a watched object is out of the main camera's view, and keeps a pointer object
 * in front of the camera. The two hint components poll: starting one checks the view at once and
 * then on a repeating timer, and stopping it cancels the timer and hides the hint. The pointer
 * object is instead moved and turned every frame.
 */
#include "CameraViewHelpers.h"

#include "Camera.h"
#include "LogManager.h"

namespace plom {

bool IsInCameraView(const Vector3& worldPoint) {
  const Camera* camera = Camera::Main();
  // Without a main camera nothing counts as visible, so the hints are shown.
  if (!camera) return false;
  const Vector3 pixelAndDepth = camera->WorldToScreen(worldPoint);
  const Vector2 positionInImage = Vector2(pixelAndDepth) / camera->SizeInPixels();
  // The depth has to be tested as well, because a point behind the camera can still project into
  // the image.
  return positionInImage.x >= 0 && positionInImage.x <= 1 && positionInImage.y >= 0 && positionInImage.y <= 1 &&
         pixelAndDepth.z >= camera->NearMetres && pixelAndDepth.z <= camera->FarMetres;
}

void ShowWhenTrackableInView::OnFirstFrame() { _logger = LogManager::GetLogger("ShowWhenTrackableInView"); }

bool ShowWhenTrackableInView::HasRequiredObjects(const char* errorMessage) {
  if (ObjectToShow && TrackableObject) return true;
  // Tracking may start or stop before the first frame, when the logger has not been fetched yet.
  if (!_logger) OnFirstFrame();
  _logger->LogError(errorMessage);
  return false;
}

void ShowWhenTrackableInView::StartTracking() {
  if (!HasRequiredObjects("Can`t start tracking because trackable object or object to show is null")) return;
  // The first timer check comes only after TrackingRepeatRate seconds, so without this call the
  // hint would lag behind.
  CheckIsObjectInFOV();
  StartTimer("CheckIsObjectInFOV", TrackingRepeatRate, TrackingRepeatRate, [this] { CheckIsObjectInFOV(); });
}

void ShowWhenTrackableInView::CheckIsObjectInFOV() {
  if (ObjectToShow && TrackableObject) ObjectToShow->SetActive(!IsInCameraView(TrackableObject->Position()));
}

void ShowWhenTrackableInView::StopTracking() {
  if (!HasRequiredObjects("Can`t stop tracking because trackable object or object to show is null")) return;
  CancelTimer("CheckIsObjectInFOV");
  ObjectToShow->SetActive(false);
}

void SwitchObjectActivityInCameraView::StartShowingObjectIfTransformInCameraView(Ref<SceneObject> objectToShow,
                                                                                 Ref<SceneObject> watched) {
  _objectToShow = std::move(objectToShow);
  _watchedObject = std::move(watched);
  SwitchObjectActivity();
  StartTimer("SwitchObjectActivity", FovCheckingRepeatRate, FovCheckingRepeatRate, [this] { SwitchObjectActivity(); });
}

void SwitchObjectActivityInCameraView::SwitchObjectActivity() {
  if (_watchedObject && _objectToShow) _objectToShow->SetActive(!IsInCameraView(_watchedObject->Position()));
}

void SwitchObjectActivityInCameraView::StopShowingObjectIfTransformInCameraView() {
  CancelTimer("SwitchObjectActivity");
  if (_objectToShow) _objectToShow->SetActive(false);
  // With both references cleared, a later call of SwitchObjectActivity cannot show the hint again.
  _objectToShow = _watchedObject = nullptr;
}

void LookAtObject::Initialize(Ref<SceneObject> spectationTarget) {
  if (const Camera* camera = Camera::Main()) _camera = &camera->Object();
  if (!spectationTarget) throw std::invalid_argument("Target can`t be null");
  _spectationTarget = std::move(spectationTarget);
  if (_camera) Object().SetPosition(_camera->Position() + _camera->Forward() * OFFSET_FORWARD);
}

void LookAtObject::OnEveryFrame() {
  if (!_camera || !_spectationTarget) return;
  // The upward offset follows the world's vertical, not the camera's, so tilting the phone does
  // not swing it around.
  Object().SetPosition(_camera->Position() + UP * OFFSET_UP + _camera->Forward() * OFFSET_FORWARD);
  Object().LookAt(_spectationTarget->Position());
}

}  // namespace plom
