// Where the receiver's fix lies in the scene, and which way north is.
#pragma once

#include "MainScenePart.h"

namespace plom {

class GnssManager;

class SceneMarkers : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  void SetGnssMarkerState(bool state);
  // Both: not in films of the site, and not without a scene. Shown again as the options say.
  void HideMarkers();
  void ShowMarkers();
  void TurnWorldDirections(float yawDegrees) const;  // of north, in the phone's own frame

 private:
  void UpdateGnssMarkerPosition();

  Ref<SceneObject> _gnssMarker, _worldDirections;
  Ref<GnssManager> _gnssManager;
};

}  // namespace plom
