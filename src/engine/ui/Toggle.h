// A widget that is on or off, alone or in a group.
#pragma once

#include <vector>

#include "Selectable.h"

namespace plom {

class ToggleGroup;

class Toggle : public Selectable {
 public:
  Event<bool> ValueChanged;
  Ref<Graphic> Checkmark;  // shown while the toggle is on

  bool IsOn() const { return _isOn; }
  void SetOn(bool on);
  void SetOnSilently(bool on);
  // Adds the toggle to a group, in which at most one toggle is on. Switching a toggle on switches the others off,
  // without events if SetOnSilently is used.
  void SetGroup(const Ref<ToggleGroup>& group);

  void OnEnabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnClicked() override;

 private:
  void SwitchOffOthers(bool silently);
  void UpdateCheckmark();

  bool _isOn = false;
  Ref<ToggleGroup> _toggleGroup;
};

class ToggleGroup : public Component {
 public:
  bool AllowsAllOff = false;  // if true, the user may switch off the only toggle that is on
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  friend class Toggle;
  std::vector<Ref<Toggle>> _toggles;
};

}  // namespace plom
