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

  void SetGnssMarkerState(bool state);  // shows or hides the pin
  // The markers are the pin and the letters. They are hidden during the calibration, while the user records a video or
  // scan, and after the sign-out. ShowMarkers() shows the letters, and also the pin if the options allow it.
  void HideMarkers();
  void ShowMarkers();

 private:
  void UpdateGnssMarkerPosition();

  Ref<SceneObject> _gnssMarker, _worldDirections;
  float _previousSceneRotation = 0;  // degrees
  Ref<GnssManager> _gnssManager;
};

}  // namespace plom
