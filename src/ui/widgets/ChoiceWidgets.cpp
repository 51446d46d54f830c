/*
 * Connects the events of toggles and list entries, and decides after layout whether a dialog needs
 * its close button.
 */
#include "ChoiceWidgets.h"

#include "Canvas.h"

namespace plom {
namespace {

Routine ShowCloseButtonIfNeeded(Ref<DialogContentSizeValidator> validator) {
  co_yield NextFrame{};
  // The content's height is compared right afterwards, so the layout has to be up to date by then.
  LayOutNow(*validator->ContentWithElements->Object().Parent());
  validator->CloseButton->SetActive(validator->IsContentOffsetViewport());
}

}  // namespace

void ToggleGroupController::OnCreated() {
  DistanceToggle->ValueChanged.AddListener(this, [this](bool) { OnValueChangedMove(); });
  RotationToggle->ValueChanged.AddListener(this, [this](bool) { OnValueChangedRotation(); });
}

void DropDownVariantButton::Init(std::string index, std::string value) {
  _index = std::move(index);
  Object().GetInChildren<TextGraphic>(true)->SetText(std::move(value));
  Object().SetLocalScale(Vector3(1));
}

void DropDownVariantButton::OnCreated() {
  // The listener reads _index at the time of the click, so Init may run after OnCreated and may be
  // repeated.
  if (auto* button = Object().Get<Button>())
    button->Clicked.AddListener(this, [this] { OnValueSelected.Invoke(_index); });
}

Routine DialogContentSizeValidator::ShowCloseWhenContentOversizeScreen() { return ShowCloseButtonIfNeeded(this); }

}  // namespace plom
