// A panel in the scene with a button for each layer of a group. For the company in COMPANY_WITH_SECTIONS, the buttons
// of some layers are in two separate sections, "FracSectionContainer" and "GeologySectionContainer".
#pragma once

#include <functional>

#include "ISceneLayersManager.h"
#include "InteractableButtons.h"

namespace plom {

class MapSceneLayerSelectionController : public Component {
 public:
  using ButtonTemplate = std::function<FullInteractableButton&(SceneObject& parent)>;
  Event<> ButtonsInitializationDone;
  Event<const Guid&> OnLayerToggled;
  Event<> OnLayerSelectionToggled;  // Done() has activated the selected layers
  ButtonTemplate Template;
  Ref<SceneObject> ButtonContainer;

  void Init(const Ref<ISceneLayersManager>& sceneLayersManager, LayersGroup layersGroup);
  void ButtonClicked(const Guid& layerId) { OnLayerToggled.Invoke(layerId); }
  void ToggleLayerButton(const Guid& layerId);
  void Done();  // activates the layers whose buttons are highlighted

  void OnFirstFrame() override;

 private:
  void PlaceButtons();
  // Returns the parent object for a layer's button. If the company has sections, shows the button's section and
  // heading.
  SceneObject& ShowButtonContainer(const std::string& upperCaseName) const;
  Ref<ISceneLayersManager> _sceneLayersManager;
  LayersGroup _layersGroup = LayersGroup::All;
  std::vector<std::pair<Guid, Ref<FullInteractableButton>>> _buttons;
};

}  // namespace plom
