// Where a node stands in the scene, and what makes its elements things that can be selected.
#pragma once

#include "BimRecords.h"
#include "ICursorState.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"

namespace plom {

// The object below which a node's meshes stand: at its place, at its height above the ellipsoid or the ground, hidden
// unless its layer is shown.
Ref<SceneObject> CreateNodeContainer(const BimNodeViewModel& node, ISceneManager& scene,
                                     const IUserLocationManager& location, bool isLayerActive);

// A tap on the element selects it, and the eye on it is told how deep it lies.
struct SceneInteractionConfigurator {
  Ref<ISceneManager> Scene;
  Ref<ICursorState> CursorState;

  void SetupInteraction(SceneObject& element, const std::string& elementId, const BimNodeViewModel& node) const;
};

}  // namespace plom
