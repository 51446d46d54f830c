#include "Toggle.h"

namespace plom {

void Toggle::SetOn(bool on) {
  if (on == _isOn) return;
  SetOnSilently(on);
  if (on && _group)
    for (const Ref<Toggle>& other : std::vector(_group->_toggles))
      if (other && other != this) other->SetOn(false);
  ValueChanged.Invoke(on);
}

void Toggle::SetOnSilently(bool on) {
  _isOn = on;
  ShowMark();
}

void Toggle::SetGroup(const Ref<ToggleGroup>& group) {
  if (_group) std::erase(_group->_toggles, Ref<Toggle>(this));
  _group = group;
  if (group) group->_toggles.emplace_back(this);
}

void Toggle::OnEnabled() {
  Selectable::OnEnabled();
  ShowMark();
}

void Toggle::OnClicked() {
  const bool mustStayOn = _isOn && _group && !_group->AllowsNone;
  if (!mustStayOn) SetOn(!_isOn);
}

void Toggle::ShowMark() {
  if (Checkmark) Checkmark->SetEnabled(_isOn);
}

void Toggle::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  static_cast<Toggle&>(copy)._isOn = _isOn;
  static_cast<Toggle&>(copy).Checkmark = map.Find(Checkmark);
}

Toggle* ToggleGroup::Active() const {
  for (const Ref<Toggle>& toggle : _toggles)
    if (toggle && toggle->IsOn()) return toggle.Get();
  return nullptr;
}

}  // namespace plom
