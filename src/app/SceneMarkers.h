// Where the receiver's fix lies in the scene, and the letters N, E, S and W round the user.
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
  // Both: not in films of the site, and not without a scene. Shown again as the options say.
  void HideMarkers();
  void ShowMarkers();

 private:
  void UpdateGnssMarkerPosition();

  Ref<SceneObject> _gnssMarker, _worldDirections;
  float _northDegrees = 0;  // in the phone's own frame
  Ref<GnssManager> _gnssManager;
};

}  // namespace plom
