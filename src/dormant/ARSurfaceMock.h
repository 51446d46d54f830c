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
  // The first two flags request an action, which is done once, in the next frame.
  bool ShouldMoveToTerrain = false;      // moves each tile of the floor to the height of the terrain
  bool ShouldLogFloorPosition = false;   // logs the floor's position below the camera
  bool ShouldMarkLoggedPosition = true;  // shows a small sphere at the logged position

  // Returns the point where the ray hits the floor. Returns nullopt if the ray misses the floor, if the point is more
  // than 500 m away, or if the floor is hidden.
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const;
  void Show() { _container->SetActive(true); }
  void Hide() { _container->SetActive(false); }

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void MoveFloorToTerrain() const;
  void LogFloorPosition();

  Ref<SceneObject> _container;
  Ref<SceneObject> _intersection;
};

}  // namespace plom
