/*
 * Shows a toggle for each layer of the active company and hands the changes to the layers manager
 * in one call when the panel closes. BuildSceneLayersMenu() creates the empty panel, and
 * OnCreated() fills it from the company's layers. Until the menu closes, the user's changes exist
 * only in the toggles, and each row remembers its default state for comparison. Closing runs
 * PanelHiddenHandler(), which applies the changes before it raises OnMenuHidden.
 */
#include "SceneLayersMenuController.h"

#include "Canvas.h"
#include "Culture.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "SymbolsCache.h"

namespace plom {
namespace {
constexpr Colour DEFAULT_LAYER_COLOUR{0.5f, 0.5f, 0.5f, 1};
constexpr float COLOUR_SWATCH_SIZE = 22;
}  // namespace

void SceneLayerButtonController::Initialize(const SceneLayerViewModel& sceneLayer, bool isActive) {
  _layerId = sceneLayer.Id;
  _defaultState = isActive;
  _toggle = Object().Get<Toggle>();
  // The state is set before the listener is added, so the initial state does not count as a change
  // by the user.
  _toggle->SetOnSilently(isActive);
  _toggle->ValueChanged.AddListener(this, [this](bool) { LayerStateChangedEvent.Invoke(); });
  auto& colourSwatch = AddImage(
      Object(), "Colour", sceneLayer.LayerColor.empty() ? DEFAULT_LAYER_COLOUR : HexToColor(sceneLayer.LayerColor));
  colourSwatch.SetSprite(RoundedSprite(5));
  colourSwatch.IsHittable = false;
  RectOf(colourSwatch.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(COLOUR_SWATCH_SIZE));
  // Moves only the left edge of the caption, so that the text starts after the colour swatch.
  RectTransform& captionRect = RectOf(*Object().FindChild("Caption"));
  captionRect.SetOffsetMin({COLOUR_SWATCH_SIZE + SCREEN_SPACING, captionRect.OffsetMin().y});
}

void SceneLayerButtonController::SetState(bool state) const { _toggle->SetOn(state); }

void SceneLayersMenuController::OnCreated() {
  _sceneLayersManager = &SingletonOf<ISceneLayersManager>();
  _company = ExecutionContext::Instance().ActiveCompany();
  const std::vector<Guid>& activeLayerIds =
      _sceneLayersManager->GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (const SceneLayerViewModel& layer : _company->Layers) {
    auto& button = AddToggleRow(*SceneLayerButtonsContainer, layer.Name, ToUpperForUser(layer.Name))
                       .Object()
                       .Add<SceneLayerButtonController>();
    button.Initialize(layer, std::ranges::count(activeLayerIds, layer.Id) > 0);
    button.LayerStateChangedEvent.AddListener(this, &SceneLayersMenuController::UpdateSelectAllLabel);
    _buttons.emplace_back(&button);
  }
  // The rows were just added, so they need a layout before OnEveryFrame() reads the size of their
  // container.
  LayOutNow(Object());
  OnEveryFrame();
  SelectAllButton->Clicked.AddListener(this, &SceneLayersMenuController::SelectAll);
  // The button is built with an empty caption, and the silent initial states raised no event that
  // would fill it.
  UpdateSelectAllLabel();
}

// Makes the panel only as high as its content, so that the user sees more of the scene.
void SceneLayersMenuController::OnEveryFrame() {
  Panel->NeededHeight = TOUCH_TARGET_SIZE + RectOf(*SceneLayerButtonsContainer).Size().y +
                        RectOf(*SelectAllButton->Object().Parent()).Size().y;
}

bool SceneLayersMenuController::AreAllLayersSelected() const {
  return std::ranges::all_of(_buttons, [](const auto& button) { return button->IsActive(); });
}

void SceneLayersMenuController::SelectAll() {
  // Decided once before the loop, because each SetState() can change the answer: with three layers
  // on, switching off the first already makes AreAllLayersSelected() false.
  const bool selectsAll = !AreAllLayersSelected();
  for (const auto& button : _buttons) button->SetState(selectsAll);
}

void SceneLayersMenuController::UpdateSelectAllLabel() {
  SelectAllButton->Object().GetInChildren<TextGraphic>(true)->SetText(
      Localise(AreAllLayersSelected() ? "Layers/deselect_all" : "Layers/select_all"));
}

void SceneLayersMenuController::PanelHiddenHandler() {
  UpdateLayersState();
  OnMenuHidden.Invoke();
}

// Does nothing if each toggle is back in its default state. Otherwise passes the ids of all layers
// and of the active ones, in row order, and makes the current states the new defaults. A second
// call without further changes therefore returns at once.
void SceneLayersMenuController::UpdateLayersState() {
  if (std::ranges::all_of(_buttons, [](const auto& button) { return button->InDefaultState(); })) return;
  std::vector<Guid> layerIds, activeLayerIds;
  for (const auto& button : _buttons) {
    layerIds.push_back(button->LayerId());
    if (button->IsActive()) activeLayerIds.push_back(button->LayerId());
    button->SetStateAsDefault();
  }
  _sceneLayersManager->SetSceneLayerOptions(_company->Id, _company->TeamSlug, std::move(layerIds),
                                            std::move(activeLayerIds), LayersGroup::All);
}

void BuildSceneLayersMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  SheetPanel& panel = AddSheetPanel(root, screen, "Panel", Localise("Layers/Title"));
  SceneObject& layerList = AddScrollingList(panel.Object(), "Layers", true);
  layerList.Get<ListLayout>()->Spacing = 0;
  // The references are assigned after Add(), so OnCreated(), which uses them, must not run before
  // this function has finished.
  auto& menu = root.Add<SceneLayersMenuController>();
  menu.Panel = &panel;
  menu.SceneLayerButtonsContainer = &layerList;
  menu.SelectAllButton = &AddActionButton(AddFooter(panel.Object()), "SelectAll", "", ButtonRole::Other);
  panel.CloseRequested.AddListener(&menu, &SceneLayersMenuController::PanelHiddenHandler);
}

}  // namespace plom
