#include "PointerTracker.h"

#include "ActiveList.h"

namespace plom {

void PointerTracker::Update(const std::vector<PointerEvent>& pointers) {
  std::vector<PointerEvent> now;
  for (const PointerEvent& pointer : pointers)
    if (!CentrePointerOnly || pointer.Finger == CENTRE_POINTER) now.push_back(pointer);
  const auto holds = [](const std::vector<PointerEvent>& list, int finger) {
    return std::any_of(list.begin(), list.end(), [finger](const PointerEvent& pointer) { return pointer.Finger == finger; });
  };
  const std::vector<PointerEvent> before = std::exchange(_pointers, now);
  for (const PointerEvent& pointer : before)
    if (!holds(now, pointer.Finger)) Out.Invoke(pointer);
  for (const PointerEvent& pointer : now)
    if (!holds(before, pointer.Finger)) Over.Invoke(pointer);
}

void PointerTracker::OnEnabled() { ActiveList<PointerTracker>::Enter(this); }

void PointerTracker::OnDisabled() {
  ActiveList<PointerTracker>::Leave(this);
  Update({});
}

}  // namespace plom
