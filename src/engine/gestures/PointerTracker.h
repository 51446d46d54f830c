// Raises Over when the first pointer comes over an object or one of its children, and Out when the last one has left.
// The two events always alternate, even if the object is hidden or destroyed.
#pragma once

#include <memory>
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
  bool IsOver() const { return _pointer != nullptr; }

  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // Only for the touch handling, which passes all pointers that are over the object now.
  void Update(const std::vector<PointerEvent>& pointers);
  static bool IsAnyEnabled() { return _enabledCount > 0; }

 protected:
  virtual void OnOver(const PointerEvent& pointer) { Over.Invoke(pointer); }
  virtual void OnOut(const PointerEvent& pointer) { Out.Invoke(pointer); }

 private:
  inline static int _enabledCount = 0;
  std::unique_ptr<PointerEvent> _pointer;  // one of the pointers over the object, or null
};

}  // namespace plom
