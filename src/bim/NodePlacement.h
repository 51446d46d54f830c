// Places the nodes of models in the scene, and lets the user select their elements.
#pragma once

#include "BimRecords.h"
#include "ICursorState.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"

namespace plom {

// Creates the parent of a node's meshes: at the node's position, and at its height above the ellipsoid or the ground.
// Hides this parent if the node's layer is not selected.
Ref<SceneObject> CreateNodeContainer(const BimNodeViewModel& node, ISceneManager& scene,
                                     const IUserLocationManager& locationManager, bool isLayerActive);

// Sets up an element: a tap selects it, and its depth below the ground is shown while the user aims at it.
struct SceneInteractionConfigurator {
  Ref<ISceneManager> Scene;
  Ref<ICursorState> CursorState;

  void SetupInteraction(SceneObject& element, const std::string& elementId, const BimNodeViewModel& node) const;
};

}  // namespace plom
