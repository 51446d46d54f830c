// Finds the object at the centre of the screen in each frame. An object with the tag "Occlusion" is not reported, but
// hides everything behind it.
#pragma once

#include "Component.h"
#include "ICursorState.h"

namespace plom {

class MobileCursorState : public Component, public ICursorState {
 public:
  static constexpr float DEFAULT_FOCUS_DISTANCE = 100;  // metres

  std::uint32_t LayerMask = ALL_LAYERS & ~plom::LayerMask("Ignore Raycast");

  Vector3 GetFocusPoint() const override;
  Ref<SceneObject> HitObject() const override {
    return _hitInfo.HitCollider ? Ref<SceneObject>(&_hitInfo.HitCollider->Object()) : nullptr;
  }
  const RayHit& HitInfo() const override { return _hitInfo; }
  bool IsGazingAtObject() const override { return static_cast<bool>(_hitInfo.HitCollider); }

  void OnEveryFrame() override;

 private:
  RayHit _hitInfo;
};

}  // namespace plom
