/*
 * Builds a panel of layer buttons and, when Done() is called, makes the highlighted ones the
 * active layers of the group. Init() has to run before the first frame, because OnFirstFrame()
 * reads the stored manager and group to create the buttons. A click only raises OnLayerToggled;
 * the highlight changes in ToggleLayerButton(). Until Done() runs, the selection exists only as
 * the highlighting of the buttons.
 */
#include "MapSceneLayerSelectionController.h"

#include "Culture.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view COMPANY_WITH_SECTIONS = "dunhaven";
constexpr std::array GEOLOGY_LAYER_NAMES{"Microseismic 1", "Rock formations 1", "Microseismic 2", "Microseismic 3"};

// The first argument must already have gone through ToUpperForUser(), because only the second one
// is converted here.
bool IsSameName(const std::string& upperCaseName, const char* layerName) {
  return upperCaseName == ToUpperForUser(layerName);
}

}  // namespace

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
  const SceneLayersOptions& layersOptions = _sceneLayersManager->GetSceneLayersOptions();
  std::vector<Guid> layerIds = layersOptions.SceneLayers(_layersGroup);
  // The empty Guid gets an extra button in front of the layers: for layers A and B, the buttons
  // are empty, A, B. Done() leaves this id out.
  if (_layersGroup == LayersGroup::All) layerIds.insert(layerIds.begin(), Guid());
  const std::vector<Guid>& activeLayers = layersOptions.ActiveSceneLayers(_layersGroup);
  for (const Guid& layerId : layerIds) {
    const std::string upperCaseName = ToUpperForUser(_sceneLayersManager->GetLayerNameById(layerId));
    FullInteractableButton& button = Template(ShowButtonContainer(upperCaseName));
    // Captures the id by value, because layerIds is gone by the time of a click.
    button.OnClick.AddListener(this, [this, layerId] { ButtonClicked(layerId); });
    button.SetHighlightingState(std::ranges::count(activeLayers, layerId) > 0);
    button.SetButtonName(upperCaseName);
    _buttons.emplace_back(layerId, &button);
  }
  // Raised after the loop, so that a listener can already use ToggleLayerButton() on each button.
  ButtonsInitializationDone.Invoke();
}

SceneObject& MapSceneLayerSelectionController::ShowButtonContainer(const std::string& upperCaseName) const {
  if (!EqualsIgnoreCase(ExecutionContext::Instance().ActiveCompany()->Slug, COMPANY_WITH_SECTIONS))
    return *ButtonContainer;
  const auto showAndReturnChild = [this](std::string_view childName) {
    SceneObject* child = Object().FindChild(childName);
    if (child) child->SetActive(true);
    return child;
  };
  SceneObject* sectionContainer = nullptr;
  showAndReturnChild("TextWrapper1");
  if (IsSameName(upperCaseName, "Fracs")) {
    showAndReturnChild("TextWrapper2");
    sectionContainer = showAndReturnChild("FracSectionContainer");
  } else if (std::ranges::any_of(GEOLOGY_LAYER_NAMES,
                                 [&](const char* layerName) { return IsSameName(upperCaseName, layerName); })) {
    showAndReturnChild("TextWrapper3");
    sectionContainer = showAndReturnChild("GeologySectionContainer");
  }
  // A layer that belongs to neither section, or whose section object is not found, goes into the
  // common container.
  return sectionContainer ? *sectionContainer : *ButtonContainer;
}

void MapSceneLayerSelectionController::ToggleLayerButton(const Guid& layerId) {
  for (const auto& [id, button] : _buttons)
    if (id == layerId) button->SetHighlightingState(!button->IsHighlighting());
}

void MapSceneLayerSelectionController::Done() {
  if (!Object().IsActive()) return;
  // If no layer is highlighted, the list stays empty and the manager still receives it.
  std::vector<Guid> activeLayers;
  for (const auto& [id, button] : _buttons)
    if (button->IsHighlighting() && id != Guid()) activeLayers.push_back(id);
  _sceneLayersManager->SetActiveLayersForGroup(_layersGroup, std::move(activeLayers));
  OnLayerSelectionToggled.Invoke();
}

}  // namespace plom
