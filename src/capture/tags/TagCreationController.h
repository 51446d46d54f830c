// The screen on which a new tag is placed and filled in.
#pragma once

#include "BaseTagCreationBehaviour.h"

namespace plom {

class TagCreationController : public BaseTagCreationBehaviour {
 public:
  void Initialize(const Ref<ICursorState>& cursorState);

 protected:
  void SetupFsmTransitions() override;
  void Discard() override { OnCloseRequested.Invoke(); }

 private:
  void KeepPlace(const Vector3& point);
  Routine SubmitTag();

  GeoCoordinate _place;  // of when it was chosen: the scene may be moved while the user types
};

void BuildTagCreation(SceneObject& root);

}  // namespace plom
