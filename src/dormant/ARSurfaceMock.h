// A chequered floor that replaces the surfaces found by the phone's tracking, for a scene without a phone.
#pragma once

#include "Component.h"
#include "ISceneManager.h"
#include "SceneObject.h"

namespace plom {

class ARSurfaceMock : public Component {
 public:
  static constexpr int GRID_SIZE = 24;  // metres from the centre to each side

  Ref<ISceneManager> SceneManager;  // null: the floor stays horizontal
  // The first two are requests: each is handled once, in the next frame.
  bool ResetHeightRequest = false;  // moves the floor to the terrain
  bool IsHeightRequest = false;     // logs the position of the floor below the camera
  bool IsShowIntersection = true;   // IsHeightRequest also marks the position in the scene

  // Returns the point where the ray hits the floor within 500 m, or nullopt if there is none. The floor must be
  // visible.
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
