#include "Toggle.h"

namespace plom {

void Toggle::SetOn(bool on) {
  if (on == _isOn) return;
  _isOn = on;
  UpdateCheckmark();
  SwitchOffOthers(false);
  ValueChanged.Invoke(on);
}

void Toggle::SetOnSilently(bool on) {
  _isOn = on;
  UpdateCheckmark();
  SwitchOffOthers(true);
}

void Toggle::SwitchOffOthers(bool silently) {
  if (!_isOn || !_group) return;
  for (const Ref<Toggle>& other : std::vector(_group->_toggles))
    if (other && other != this) silently ? other->SetOnSilently(false) : other->SetOn(false);
}

void Toggle::SetGroup(const Ref<ToggleGroup>& group) {
  if (_group) std::erase(_group->_toggles, Ref<Toggle>(this));
  _group = group;
  if (group) group->_toggles.emplace_back(this);
  SwitchOffOthers(true);
}

void Toggle::OnEnabled() {
  Selectable::OnEnabled();
  UpdateCheckmark();
}

void Toggle::OnClicked() {
  const bool mustStayOn = _isOn && _group && !_group->AllowsAllOff;
  if (!mustStayOn) SetOn(!_isOn);
}

void Toggle::UpdateCheckmark() {
  if (Checkmark) Checkmark->SetEnabled(_isOn);
}

void Toggle::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& toggle = static_cast<Toggle&>(copy);
  toggle._isOn = _isOn;
  toggle.Checkmark = map.Find(Checkmark);
  // If the toggle was copied without its group, the copy belongs to no group.
  if (const Ref<ToggleGroup> group = map.Find(_group); !(group == _group)) toggle.SetGroup(group);
}

void ToggleGroup::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<ToggleGroup&>(copy).AllowsAllOff = AllowsAllOff;
}

}  // namespace plom
