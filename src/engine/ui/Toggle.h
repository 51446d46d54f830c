// A widget that is on or off, alone or in a group.
#pragma once

#include <vector>

#include "Selectable.h"

namespace plom {

class ToggleGroup;

class Toggle : public Selectable {
 public:
  Event<bool> ValueChanged;
  Ref<Graphic> Checkmark;  // shown while it is on

  bool IsOn() const { return _isOn; }
  void SetOn(bool on);
  void SetOnSilently(bool on);
  // At most one toggle of a group is on. Switching one on switches the others off, without events if it was done by
  // SetOnSilently.
  void SetGroup(const Ref<ToggleGroup>& group);

  void OnEnabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnClicked() override;

 private:
  void SwitchOffOthers(bool silently);
  void UpdateCheckmark();

  bool _isOn = false;
  Ref<ToggleGroup> _group;
};

class ToggleGroup : public Component {
 public:
  bool AllowsNone = false;  // if true, the user may switch off the last one
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  friend class Toggle;
  std::vector<Ref<Toggle>> _toggles;
};

}  // namespace plom
