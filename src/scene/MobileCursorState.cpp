#include "MobileCursorState.h"

#include "CachedRay.h"
#include "Constants.h"

namespace plom {

void MobileCursorState::OnEveryFrame() {
  const Camera* camera = Camera::Main();
  RayHit hit;
  // Uses CastCachedRay(), because the touch handling also casts the ray through the centre of the screen.
  const bool isObjectHit =
      camera &&
      CastCachedRay(camera->ScreenRay(camera->SizeInPixels() / 2.0f), DEFAULT_FOCUS_DISTANCE, LayerMask, hit) &&
      hit.HitCollider->Object().Tag() != Constants::OCCLUSION_TAG;
  _hitInfo = isObjectHit ? hit : RayHit();
}

Vector3 MobileCursorState::GetFocusPoint() const {
  if (IsGazingAtObject()) return _hitInfo.Point;
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera to look from.");
  return camera->Object().Position() + camera->Object().Forward() * DEFAULT_FOCUS_DISTANCE;
}

}  // namespace plom
