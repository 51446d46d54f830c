// The loading overlay itself: a valve that turns.
#pragma once

#include "Component.h"
#include "SceneObject.h"

namespace plom {

class GlobalLoaderController : public Component {
 public:
  float SpinSpeed = 100;  // degrees a second

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<SceneObject> _valve;
};

// The template: "LoaderCanvas/Valve" below the root.
void BuildLoaderOverlay(SceneObject& root);

}  // namespace plom
