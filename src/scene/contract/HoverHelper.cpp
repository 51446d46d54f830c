#include "HoverHelper.h"

#include "SceneObject.h"

namespace plom {

void HoverHelper::OnFirstFrame() {
  auto& tracker = Object().Ensure<PointerTracker>();
  tracker.Over.AddListener(this, [this](const PointerEvent&) { OnFocusEnter(); });
  tracker.Out.AddListener(this, [this](const PointerEvent&) { OnFocusExit(); });
}

}  // namespace plom
