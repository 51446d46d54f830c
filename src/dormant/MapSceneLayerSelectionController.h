// A panel in the scene with a button for each layer of a group. For one company, the buttons of some layers are in
// separate sections, "FracSectionContainer" and "GeologySectionContainer", each below the heading in its "TextWrapper".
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
  Event<> OnLayerSelectionToggled;
  ButtonTemplate Template;
  Ref<SceneObject> ButtonContainer;

  void Init(const Ref<ISceneLayersManager>& sceneLayersManager, LayersGroup layersGroup);
  void ButtonClicked(const Guid& layerId) { OnLayerToggled.Invoke(layerId); }
  void ToggleLayerButton(const Guid& layerId);
  void Done();  // activates the layers whose buttons are highlighted

  void OnFirstFrame() override;

 private:
  void PlaceButtons();
  SceneObject& ButtonContainerFor(const std::string& upperCaseName) const;
  Ref<ISceneLayersManager> _sceneLayersManager;
  LayersGroup _layersGroup = LayersGroup::All;
  std::vector<std::pair<Guid, Ref<FullInteractableButton>>> _buttons;
};

}  // namespace plom
