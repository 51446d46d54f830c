// Raises Over when the first pointer moves onto an object or its children, and Out when the last pointer has left them.
// If the object is hidden or destroyed while a pointer is over it, Out is raised, too.
#pragma once

#include <memory>
#include <vector>

#include "Component.h"
#include "Event.h"
#include "Pointers.h"

namespace plom {

class PointerTracker : public Component {
 public:
  bool TracksOnlyCentrePointer = false;
  Event<const PointerEvent&> Over;
  Event<const PointerEvent&> Out;
  bool HasPointerOver() const { return _pointerOverObject != nullptr; }

  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // The touch handling calls this function with all pointers that are over the object now.
  void Update(const std::vector<PointerEvent>& pointers);
  static bool IsAnyEnabled() { return _enabledTrackerCount > 0; }

 protected:
  virtual void OnOver(const PointerEvent& pointer) { Over.Invoke(pointer); }
  virtual void OnOut(const PointerEvent& pointer) { Out.Invoke(pointer); }

 private:
  inline static int _enabledTrackerCount = 0;
  std::unique_ptr<PointerEvent> _pointerOverObject;  // one of the pointers over the object, or null
};

}  // namespace plom
