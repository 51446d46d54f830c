// Tells when a pointer comes over an object or one of its children and when it leaves, always in pairs, also when the object
// is hidden or destroyed.
#pragma once

#include <vector>

#include "Component.h"
#include "Event.h"
#include "Pointers.h"

namespace plom {

class PointerTracker : public Component {
 public:
  bool CentrePointerOnly = false;
  Event<const PointerEvent&> Over;
  Event<const PointerEvent&> Out;
  bool IsOver() const { return !_pointers.empty(); }

  void OnEnabled() override;
  void OnDisabled() override;

  // The touch handling says which pointers are over the object now.
  void Update(const std::vector<PointerEvent>& pointers);

 private:
  std::vector<PointerEvent> _pointers;
};

}  // namespace plom
