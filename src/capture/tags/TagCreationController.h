// The screen on which the user places a new tag and enters its content.
#pragma once

#include "BaseTagCreationBehaviour.h"

namespace plom {

class TagCreationController : public BaseTagCreationBehaviour {
 public:
  void Initialize(const Ref<ICursorState>& cursorState);

 protected:
  void SetupFsmTransitions() override;
  void CloseWithoutSending() override { OnCloseRequested.Invoke(); }

 private:
  void StoreTagLocation(const Vector3& point);
  Routine SubmitTag();

  GeoCoordinate _tagLocation;  // stored when the user places the tag, because the scene may move later
};

void BuildTagCreation(SceneObject& root);

}  // namespace plom
