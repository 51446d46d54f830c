/*
 * Offers one button for each layer of a group and writes the highlighted ones back as the group's
 * active layers. Init() supplies the manager and the group, the first frame creates the buttons,
 * and Done() stores the result. Until then the selection exists only in the highlighting of the
 * buttons.
 */
#include "MapSceneLayerSelectionController.h"

#include "Culture.h"
#include "EngineLog.h"

namespace plom {

// Call this before the first frame: without a manager, OnFirstFrame() logs an error and creates no
// buttons.
void MapSceneLayerSelectionController::Init(const Ref<ISceneLayersManager>& sceneLayersManager,
                                            LayersGroup layersGroup) {
  _sceneLayersManager = sceneLayersManager;
  _layersGroup = layersGroup;
}

void MapSceneLayerSelectionController::OnFirstFrame() {
  if (!_sceneLayersManager) return WriteLog(LogKind::Error, "Scene layer selection controller need to be initialized");
  PlaceButtons();
}

void MapSceneLayerSelectionController::PlaceButtons() {
  const SceneLayersOptions& options = _sceneLayersManager->GetSceneLayersOptions();
  std::vector<Guid> ids = options.SceneLayers(_layersGroup);
  // The group with all layers gets an extra first button with an empty id. It stands for no layer,
  // so Done() leaves it out.
  if (_layersGroup == LayersGroup::All) ids.insert(ids.begin(), Guid());
  const std::vector<Guid>& active = options.ActiveSceneLayers(_layersGroup);
  for (const Guid& id : ids) {
    const std::string name = ToUpperForUser(_sceneLayersManager->GetLayerNameById(id));
    FullInteractableButton& button = Template(*ButtonContainer);
    button.OnClick.AddListener(this, [this, id] { ButtonClicked(id); });
    button.SetHighlightingState(std::ranges::count(active, id) > 0);
    button.SetButtonName(name);
    _buttons.emplace_back(id, &button);
  }
  ButtonsInitializationDone.Invoke();
}

void MapSceneLayerSelectionController::ToggleLayerButton(const Guid& layerId) {
  for (const auto& [id, button] : _buttons)
    if (id == layerId) button->SetHighlightingState(!button->IsHighlighting());
}

void MapSceneLayerSelectionController::Done() {
  // An inactive menu neither stores a selection nor raises the event.
  if (!Object().IsActive()) return;
  std::vector<Guid> active;
  for (const auto& [id, button] : _buttons)
    if (button->IsHighlighting() && id != Guid()) active.push_back(id);
  _sceneLayersManager->SetActiveLayersForGroup(_layersGroup, std::move(active));
  OnLayerSelectionToggled.Invoke();
}

}  // namespace plom
