// The loading overlay: a valve that rotates, and a cancel button.
#pragma once

#include "Button.h"

namespace plom {

class GlobalLoaderController : public Component {
 public:
  float SpinSpeed = 100;     // degrees per second
  Ref<Button> CancelButton;  // below the valve, hidden at first

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<SceneObject> _valve;
};

// Builds the overlay. The valve is the object "LoaderCanvas/Valve".
void BuildLoaderOverlay(SceneObject& root);

}  // namespace plom
