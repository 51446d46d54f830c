// Draws the planes that the phone's tracking has found, and measures heights above them. Needs a
// SpatialIntersectionDetector on the same object, see BuildArPlanes().
#pragma once

#include <unordered_map>

#include "ArSession.h"
#include "Component.h"
#include "HeightLogFilter.h"
#include "IArPlaneDetector.h"
#include "ILog.h"
#include "Material.h"
#include "SceneObject.h"

namespace plom {

class ArPlaneDetector : public Component, public IArPlaneDetector {
 public:
  // Throws std::invalid_argument if the session is null.
  explicit ArPlaneDetector(std::shared_ptr<IArSession> session);

  void HidePlanes() override;
  void VizualizePlanes() override;
  bool IsPlanesVisible() const override { return _planesRoot && _planesRoot->IsActiveSelf(); }
  void DisableVerticalPlanesVisualization() override { SetVerticalPlanesVisible(false); }
  void EnableVerticalPlanesVisualization() override { SetVerticalPlanesVisible(true); }
  float GetSpatialHeightInPoint(const Vector3& point) const override;
  // Returns the plane whose centre is nearest to the main camera, or nullopt if there are no planes.
  std::optional<ArPlane> GetClosestToUserTrackedPlane() const;

  void OnCreated() override;

 private:
  struct DrawnPlane {
    Ref<SceneObject> Object;
    bool IsVertical = false;
  };

  void SetVerticalPlanesVisible(bool isVisible);
  void RedrawPlanes();
  void DrawPlane(const ArPlane& plane);

  std::shared_ptr<IArSession> _arSession;
  Ref<SceneObject> _planesRoot;  // parent of the drawn planes; inactive while they are hidden
  std::unordered_map<Guid, DrawnPlane> _drawnPlanes;
  bool _areVerticalPlanesVisible = true;
  MaterialPtr _planeMaterial;
  LogPtr _log;
  mutable HeightLogFilter _heightLogFilter;
};

// Adds an ArPlaneDetector and a SpatialIntersectionDetector to the session's origin. Tracking reports positions in the
// coordinates of this object.
void BuildArPlanes(SceneObject& sessionOrigin, std::shared_ptr<IArSession> session);

}  // namespace plom
