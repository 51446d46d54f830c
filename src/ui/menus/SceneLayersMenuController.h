// The layers of the active company, to be shown or hidden. What was switched counts once the menu closes.
#pragma once

#include "Company.h"
#include "ISceneLayersManager.h"
#include "Rows.h"

namespace plom {

class SceneLayerButtonController : public Component {
 public:
  Event<> LayerStateChangedEvent;

  void Initialize(const SceneLayerViewModel& sceneLayer, bool active);
  void SetState(bool state) const;
  bool IsActive() const { return _toggle->IsOn(); }
  bool InDefaultState() const { return IsActive() == _defaultState; }
  void SetStateAsDefault() { _defaultState = IsActive(); }
  const Guid& LayerId() const { return _layerId; }

 private:
  Ref<Toggle> _toggle;
  Guid _layerId;
  bool _defaultState = false;
};

class SceneLayersMenuController : public Component {
 public:
  Event<> OnMenuHidden;
  Ref<SceneObject> SceneLayerButtonsContainer;
  Ref<Button> SelectAllButton;
  Ref<SheetPanel> Panel;

  void OnCreated() override;
  void PanelHiddenHandler();
  void OnEveryFrame() override;
  void UpdateLayersState();  // also by whoever destroys the menu while it is open

 private:
  bool IsAllSelected() const;
  void SelectAll();  // or none, if all are selected
  void ShowSelectAllLabel();

  CompanyPtr _company;
  Ref<ISceneLayersManager> _sceneLayersManager;
  std::vector<Ref<SceneLayerButtonController>> _buttons;
};

void BuildSceneLayersMenu(SceneObject& root);

}  // namespace plom
