#include "PointerTracker.h"

namespace plom {

void PointerTracker::Update(const std::vector<PointerEvent>& pointers) {
  const auto pointer = std::find_if(pointers.begin(), pointers.end(), [this](const PointerEvent& candidate) {
    return !CentrePointerOnly || candidate.PointerId == CENTRE_POINTER;
  });
  if (pointer == pointers.end()) {
    if (const auto last = std::exchange(_pointer, nullptr)) OnOut(*last);
  } else if (!std::exchange(_pointer, std::make_unique<PointerEvent>(*pointer))) {
    OnOver(*pointer);
  }
}

void PointerTracker::OnEnabled() { ++_enabledCount; }

void PointerTracker::OnDisabled() {
  --_enabledCount;
  Update({});
}

void PointerTracker::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<PointerTracker&>(copy).CentrePointerOnly = CentrePointerOnly;
}

}  // namespace plom
