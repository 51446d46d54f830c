#include "HoverHelper.h"

#include "SceneObject.h"

namespace plom {

void HoverHelper::OnFirstFrame() {
  _overHelper = &Object().Ensure<PointerTracker>();
  _overHelper->Over.AddListener(this, [this](const PointerEvent&) { OnFocusEnter(); });
  _overHelper->Out.AddListener(this, [this](const PointerEvent&) { OnFocusExit(); });
}

void HoverHelper::OnDestroyed() { Destroy(Ref<Component>(_overHelper)); }

}  // namespace plom
