/*
 * Keeps an on/off state, shows it by a checkmark, and switches off the other toggles of a group
 * when one goes on. SetOn reports changes through events, while SetOnSilently and SetGroup do not.
 */
#include "Toggle.h"

namespace plom {

void Toggle::SetOn(bool on) {
  if (on == _isOn) return;
  _isOn = on;
  UpdateCheckmark();
  // The others go off before this toggle's own event is raised. Their nested calls end quickly,
  // since a toggle that is off switches nothing.
  SwitchOffOthers(false);
  ValueChanged.Invoke(on);
}

void Toggle::SetOnSilently(bool on) {
  _isOn = on;
  UpdateCheckmark();
  SwitchOffOthers(true);
}

void Toggle::SwitchOffOthers(bool silently) {
  if (!_isOn || !_toggleGroup) return;
  // Iterates over a copy, because a listener may call SetGroup and so change the group's list.
  for (const Ref<Toggle>& otherToggle : std::vector(_toggleGroup->_toggles))
    if (otherToggle && otherToggle != this) silently ? otherToggle->SetOnSilently(false) : otherToggle->SetOn(false);
}

void Toggle::SetGroup(const Ref<ToggleGroup>& group) {
  if (_toggleGroup) std::erase(_toggleGroup->_toggles, Ref<Toggle>(this));
  _toggleGroup = group;
  if (group) group->_toggles.emplace_back(this);
  SwitchOffOthers(true);
}

void Toggle::OnEnabled() {
  Selectable::OnEnabled();
  UpdateCheckmark();
}

void Toggle::OnClicked() {
  // This restricts clicks only; SetOn(false) can still leave the group with no toggle on.
  const bool mustStayOn = _isOn && _toggleGroup && !_toggleGroup->AllowsAllOff;
  if (!mustStayOn) SetOn(!_isOn);
}

void Toggle::UpdateCheckmark() {
  if (Checkmark) Checkmark->SetEnabled(_isOn);
}

void Toggle::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& toggleCopy = static_cast<Toggle&>(copy);
  // Must precede SetGroup, which reads the state to decide whether to switch off others.
  toggleCopy._isOn = _isOn;
  toggleCopy.Checkmark = map.Find(Checkmark);
  // If the toggle was copied without its group, the copy belongs to no group.
  if (const Ref<ToggleGroup> group = map.Find(_toggleGroup); !(group == _toggleGroup)) toggleCopy.SetGroup(group);
}

void ToggleGroup::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<ToggleGroup&>(copy).AllowsAllOff = AllowsAllOff;
}

}  // namespace plom
