// Checks the orientation of the phone's screen, and raises an event when the orientation changes.
#pragma once

#include "Scene.h"
#include "Screen.h"

namespace plom {

class DisplayOrientation : public Component {
 public:
  Event<ScreenOrientation> OrientationChanged;

  static DisplayOrientation& Instance() { return SingletonOf<DisplayOrientation>(); }

  // Returns false before OnCreated, even in portrait.
  bool IsPortrait() const;

  void OnCreated() override;
  void CheckOrientation();  // raises the event if the orientation has changed; runs every 0.1 s

 private:
  void StoreAndReportOrientation(ScreenOrientation orientation);

  std::optional<ScreenOrientation> _currentOrientation;
};

}  // namespace plom
