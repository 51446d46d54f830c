// The menu in which the user shows or hides the layers of the active company. Changes take effect when the menu closes.
#pragma once

#include "Company.h"
#include "ISceneLayersManager.h"
#include "Rows.h"

namespace plom {

// A row with a toggle that shows or hides one layer.
class SceneLayerButtonController : public Component {
 public:
  Event<> LayerStateChangedEvent;

  void Initialize(const SceneLayerViewModel& sceneLayer, bool isActive);
  void SetState(bool state) const;
  bool IsActive() const { return _toggle->IsOn(); }
  bool InDefaultState() const { return IsActive() == _defaultState; }
  void SetStateAsDefault() { _defaultState = IsActive(); }
  const Guid& LayerId() const { return _layerId; }

 private:
  Ref<Toggle> _toggle;
  Guid _layerId;
  bool _defaultState = false;  // true if the scene shows the layer now, before the user's changes are applied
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
  void UpdateLayersState();  // applies the user's changes; call it also before destroying an open menu

 private:
  bool AreAllLayersSelected() const;
  void SelectAll();  // selects all layers, or deselects them if all are selected
  void UpdateSelectAllLabel();

  CompanyPtr _company;
  Ref<ISceneLayersManager> _sceneLayersManager;
  std::vector<Ref<SceneLayerButtonController>> _buttons;
};

void BuildSceneLayersMenu(SceneObject& root);

}  // namespace plom
