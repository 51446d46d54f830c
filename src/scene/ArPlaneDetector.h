// Draws the planes that the phone's tracking has found, and measures how high something is above them. On the session's
// origin, beside the detector of intersections.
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
  // Without a session an std::invalid_argument.
  explicit ArPlaneDetector(std::shared_ptr<IArSession> session);

  void HidePlanes() override;
  void VizualizePlanes() override;
  bool IsPlanesVisible() const override { return _planes && _planes->IsActiveSelf(); }
  void DisableVerticalPlanesVisualization() override { ShowVertical(false); }
  void EnableVerticalPlanesVisualization() override { ShowVertical(true); }
  float GetSpatialHeightInPoint(const Vector3& point) const override;
  // By their centres; none while none is tracked.
  std::optional<ArPlane> GetClosestToUserTrackedPlane() const;

  void OnCreated() override;

 private:
  struct DrawnPlane {
    Ref<SceneObject> Object;
    bool IsVertical = false;
  };

  void ShowVertical(bool isShown);
  void Redraw();
  void Draw(const ArPlane& plane);

  std::shared_ptr<IArSession> _session;
  Ref<SceneObject> _planes;  // holds one object for each; inactive while they are hidden
  std::unordered_map<Guid, DrawnPlane> _drawn;
  bool _showsVertical = true;
  MaterialPtr _material;
  LogPtr _log;
  mutable HeightLogFilter _loggedHeight;
};

// Both detectors for the session whose frame begins at the origin.
void BuildArPlanes(SceneObject& sessionOrigin, std::shared_ptr<IArSession> session);

}  // namespace plom
