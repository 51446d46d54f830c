// The loading overlay itself: a valve that turns.
#pragma once

#include "Button.h"

namespace plom {

class GlobalLoaderController : public Component {
 public:
  float SpinSpeed = 100;     // degrees a second
  Ref<Button> CancelButton;  // below the valve, hidden at first

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<SceneObject> _valve;
};

// The template: "LoaderCanvas/Valve" below the root.
void BuildLoaderOverlay(SceneObject& root);

}  // namespace plom
