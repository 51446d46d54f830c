#include "SceneLayersMenuController.h"

#include "Canvas.h"
#include "Culture.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "SymbolsCache.h"

namespace plom {
namespace {
constexpr Colour NO_COLOUR{0.5f, 0.5f, 0.5f, 1};
constexpr float SWATCH_SIZE = 22;
}  // namespace

void SceneLayerButtonController::Initialize(const SceneLayerViewModel& sceneLayer, bool active) {
  _layerId = sceneLayer.Id;
  _defaultState = active;
  _toggle = Object().Get<Toggle>();
  _toggle->SetOnSilently(active);
  _toggle->ValueChanged.AddListener(this, [this](bool) { LayerStateChangedEvent.Invoke(); });
  auto& swatch =
      AddImage(Object(), "Colour", sceneLayer.LayerColor.empty() ? NO_COLOUR : HexToColor(sceneLayer.LayerColor));
  swatch.SetSprite(RoundedSprite(5));
  swatch.IsHittable = false;
  RectOf(swatch.Object()).Place({0, 0.5f}, Vector2(SWATCH_SIZE));
  RectTransform& caption = RectOf(*Object().FindChild("Caption"));
  caption.SetOffsetMin({SWATCH_SIZE + SCREEN_SPACING, caption.OffsetMin().y});
}

void SceneLayerButtonController::SetState(bool state) const { _toggle->SetOn(state); }

void SceneLayersMenuController::OnCreated() {
  _sceneLayersManager = &SingletonOf<ISceneLayersManager>();
  _company = ExecutionContext::Instance().ActiveCompany();
  const std::vector<Guid>& active = _sceneLayersManager->GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (const SceneLayerViewModel& layer : _company->Layers) {
    auto& button = AddToggleRow(*SceneLayerButtonsContainer, layer.Name, ToUpperForUser(layer.Name))
                       .Object()
                       .Add<SceneLayerButtonController>();
    button.Initialize(layer, std::ranges::count(active, layer.Id) > 0);
    button.LayerStateChangedEvent.AddListener(this, &SceneLayersMenuController::ShowSelectAllLabel);
    _buttons.emplace_back(&button);
  }
  LayOutNow(Object());
  OnEveryFrame();
  SelectAllButton->Clicked.AddListener(this, &SceneLayersMenuController::SelectAll);
  ShowSelectAllLabel();
}

// Makes the panel only as high as its content, so that the user sees more of the scene.
void SceneLayersMenuController::OnEveryFrame() {
  Panel->NeededHeight =
      TOUCH_SIZE + RectOf(*SceneLayerButtonsContainer).Size().y + RectOf(*SelectAllButton->Object().Parent()).Size().y;
}

bool SceneLayersMenuController::IsAllSelected() const {
  return std::ranges::all_of(_buttons, [](const auto& button) { return button->IsActive(); });
}

void SceneLayersMenuController::SelectAll() {
  const bool state = !IsAllSelected();
  for (const auto& button : _buttons) button->SetState(state);
}

void SceneLayersMenuController::ShowSelectAllLabel() {
  SelectAllButton->Object().GetInChildren<TextGraphic>(true)->SetText(
      Localise(IsAllSelected() ? "Layers/deselect_all" : "Layers/select_all"));
}

void SceneLayersMenuController::PanelHiddenHandler() {
  UpdateLayersState();
  OnMenuHidden.Invoke();
}

void SceneLayersMenuController::UpdateLayersState() {
  if (std::ranges::all_of(_buttons, [](const auto& button) { return button->InDefaultState(); })) return;
  std::vector<Guid> layers, active;
  for (const auto& button : _buttons) {
    layers.push_back(button->LayerId());
    if (button->IsActive()) active.push_back(button->LayerId());
    button->SetStateAsDefault();
  }
  _sceneLayersManager->SetSceneLayerOptions(_company->Id, _company->TeamSlug, std::move(layers), std::move(active),
                                            LayersGroup::All);
}

void BuildSceneLayersMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  SheetPanel& panel = AddSheetPanel(root, screen, "Panel", Localise("Layers/Title"));
  SceneObject& list = AddScrollingList(panel.Object(), "Layers", true);
  list.Get<ListLayout>()->Spacing = 0;
  auto& menu = root.Add<SceneLayersMenuController>();
  menu.Panel = &panel;
  menu.SceneLayerButtonsContainer = &list;
  menu.SelectAllButton = &AddAction(AddFooter(panel.Object()), "SelectAll", "", ButtonRole::Other);
  panel.CloseRequested.AddListener(&menu, &SceneLayersMenuController::PanelHiddenHandler);
}

}  // namespace plom
