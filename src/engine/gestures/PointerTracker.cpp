/*
 * Compares the pointers of each update with the last one, and reports when the first accepted
 * pointer enters or when none is left. A change from one pointer to another is not reported, only
 * stored.
 */
#include "PointerTracker.h"

namespace plom {

void PointerTracker::Update(const std::vector<PointerEvent>& pointers) {
  const auto pointer = std::find_if(pointers.begin(), pointers.end(), [this](const PointerEvent& candidate) {
    return !TracksOnlyCentrePointer || candidate.PointerId == CENTRE_POINTER;
  });
  if (pointer == pointers.end()) {
    if (const auto lastPointer = std::exchange(_pointerOverObject, nullptr)) OnPointerLeft(*lastPointer);
  } else if (!std::exchange(_pointerOverObject, std::make_unique<PointerEvent>(*pointer))) {
    OnPointerEntered(*pointer);
  }
}

void PointerTracker::OnEnabled() { ++_enabledTrackerCount; }

void PointerTracker::OnDisabled() {
  --_enabledTrackerCount;
  // An update without pointers, so that an object that is disabled under a pointer still gets
  // OnPointerLeft.
  Update({});
}

void PointerTracker::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<PointerTracker&>(copy).TracksOnlyCentrePointer = TracksOnlyCentrePointer;
}

}  // namespace plom
