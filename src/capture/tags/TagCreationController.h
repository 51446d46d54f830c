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
  Routine SubmitTag();

  GeoCoordinate _place;  // taken when it is chosen: the scene may be moved while the user types
};

void BuildTagCreation(SceneObject& root);

}  // namespace plom
