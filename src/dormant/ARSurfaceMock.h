// A chequered floor that stands for what the phone's tracking finds, for a scene without a phone.
#pragma once

#include "Component.h"
#include "ISceneManager.h"
#include "SceneObject.h"

namespace plom {

class ARSurfaceMock : public Component {
 public:
  static constexpr int GRID_SIZE = 24;  // metres to each side

  Ref<ISceneManager> SceneManager;  // or none: the floor stays level
  // Each is done in the next frame, once.
  bool ResetHeightRequest = false;  // lays the floor onto the terrain
  bool IsHeightRequest = false;     // logs what is below the camera
  bool IsShowIntersection = true;   // and marks it

  // The floor's point on the ray, within 500 m; none while it is hidden.
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const;
  void Show() { _container->SetActive(true); }
  void Hide() { _container->SetActive(false); }

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void LayOntoTerrain() const;
  void MeasureHeight();

  Ref<SceneObject> _container;
  Ref<SceneObject> _intersection;
};

}  // namespace plom
