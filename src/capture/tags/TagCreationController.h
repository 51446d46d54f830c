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

  Vector3 _submittedTagPosition{0};
};

void BuildTagCreation(SceneObject& root);

}  // namespace plom
