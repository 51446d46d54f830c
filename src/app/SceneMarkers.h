// Shows the newest fix as a pin in the scene, and the letters N, E, S and W around the user.
#pragma once

#include "MainScenePart.h"

namespace plom {

class GnssManager;

class SceneMarkers : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;

  void SetGnssMarkerState(bool state);
  // For pin and letters. They are hidden while the user records a video or scan, and while there is no scene.
  // ShowMarkers() only shows the pin if the options allow it.
  void HideMarkers();
  void ShowMarkers();

 private:
  void UpdateGnssMarkerPosition();

  Ref<SceneObject> _gnssMarker, _worldDirections;
  float _sceneRotation = 0;  // degrees
  Ref<GnssManager> _gnssManager;
};

}  // namespace plom
