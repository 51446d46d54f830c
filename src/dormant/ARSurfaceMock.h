// A chequered floor that replaces the surfaces found by the phone's tracking, for a scene without a phone.
#pragma once

#include "Component.h"
#include "ISceneManager.h"
#include "SceneObject.h"

namespace plom {

class ARSurfaceMock : public Component {
 public:
  static constexpr int GRID_SIZE = 24;  // metres from the centre to each side

  Ref<ISceneManager> SceneManager;  // returns the terrain; null: the floor stays horizontal
  // Set ShouldMoveToTerrain or ShouldLogFloorPosition to true to do this once, in the next frame.
  bool ShouldMoveToTerrain = false;
  bool ShouldLogFloorPosition = false;   // logs the floor's position below the camera
  bool ShouldMarkLoggedPosition = true;  // shows a small sphere at the logged position

  // Returns the point where the ray hits the floor within 500 m. Returns nullopt if there is none, or if the floor is
  // hidden.
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const;
  void Show() { _container->SetActive(true); }
  void Hide() { _container->SetActive(false); }

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void MoveToTerrain() const;
  void LogFloorPosition();

  Ref<SceneObject> _container;
  Ref<SceneObject> _intersection;
};

}  // namespace plom
