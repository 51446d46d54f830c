#include "MapSceneLayerSelectionController.h"

#include "Culture.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view COMPANY_WITH_SECTIONS = "dunhaven";
constexpr std::array GEOLOGY_LAYERS{"Microseismic 1", "Rock formations 1", "Microseismic 2", "Microseismic 3"};

bool IsNameOf(const std::string& label, const char* layer) { return label == ToUpperForUser(layer); }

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
  const SceneLayersOptions& options = _sceneLayersManager->GetSceneLayersOptions();
  std::vector<Guid> ids = options.SceneLayers(_layersGroup);
  if (_layersGroup == LayersGroup::All) ids.insert(ids.begin(), Guid());
  const std::vector<Guid>& activeLayers = options.ActiveSceneLayers(_layersGroup);
  for (const Guid& id : ids) {
    const std::string name = ToUpperForUser(_sceneLayersManager->GetLayerNameById(id));
    FullInteractableButton& button = Template(ContainerFor(name));
    button.OnClick.AddListener(this, [this, id] { ButtonClicked(id); });
    button.SetHighlightingState(std::ranges::count(activeLayers, id) > 0);
    button.SetButtonName(name);
    _buttons.emplace_back(id, &button);
  }
  ButtonsInitializationDone.Invoke();
}

SceneObject& MapSceneLayerSelectionController::ContainerFor(const std::string& label) const {
  if (!EqualsIgnoreCase(ExecutionContext::Instance().ActiveCompany()->Slug, COMPANY_WITH_SECTIONS))
    return *ButtonContainer;
  const auto showChild = [this](std::string_view part) {
    SceneObject* object = Object().FindChild(part);
    if (object) object->SetActive(true);
    return object;
  };
  SceneObject* section = nullptr;
  showChild("TextWrapper1");
  if (IsNameOf(label, "Fracs")) {
    showChild("TextWrapper2");
    section = showChild("FracSectionContainer");
  } else if (std::ranges::any_of(GEOLOGY_LAYERS, [&](const char* layer) { return IsNameOf(label, layer); })) {
    showChild("TextWrapper3");
    section = showChild("GeologySectionContainer");
  }
  return section ? *section : *ButtonContainer;
}

void MapSceneLayerSelectionController::ToggleLayerButton(const Guid& layerId) {
  for (const auto& [id, button] : _buttons)
    if (id == layerId) button->SetHighlightingState(!button->IsHighlighting());
}

void MapSceneLayerSelectionController::Done() {
  if (!Object().IsActive()) return;
  std::vector<Guid> activeLayers;
  for (const auto& [id, button] : _buttons)
    if (button->IsHighlighting() && id != Guid()) activeLayers.push_back(id);
  _sceneLayersManager->SetActiveLayersForGroup(_layersGroup, std::move(activeLayers));
  OnLayerSelectionToggled.Invoke();
}

}  // namespace plom
