// Raises PointerEntered when the first pointer moves onto an object or its children, and PointerLeft when the last
// pointer has left them. PointerLeft is also raised if the object is hidden or destroyed while a pointer is over it.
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
  Event<const PointerEvent&> PointerEntered;
  Event<const PointerEvent&> PointerLeft;
  bool HasPointerOver() const { return _pointerOverObject != nullptr; }

  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // The touch handling calls this function with all pointers that are over the object now.
  void Update(const std::vector<PointerEvent>& pointers);
  static bool IsAnyEnabled() { return _enabledTrackerCount > 0; }

 protected:
  virtual void OnPointerEntered(const PointerEvent& pointer) { PointerEntered.Invoke(pointer); }
  virtual void OnPointerLeft(const PointerEvent& pointer) { PointerLeft.Invoke(pointer); }

 private:
  inline static int _enabledTrackerCount = 0;
  std::unique_ptr<PointerEvent> _pointerOverObject;  // one of the pointers over the object, or null
};

}  // namespace plom
