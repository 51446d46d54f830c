// Whether the screen stands or lies, and when that changes.
#pragma once

#include "Scene.h"
#include "Screen.h"

namespace plom {

class DisplayOrientation : public Component {
 public:
  Event<ScreenOrientation> OrientationChanged;

  static DisplayOrientation& Instance() { return SingletonOf<DisplayOrientation>(); }

  // False until the singleton's own creation step has run.
  bool IsPortrait() const;

  void OnCreated() override;
  void CheckOrientation();  // every 0.1 s by itself

 private:
  void Announce(ScreenOrientation orientation);

  std::optional<ScreenOrientation> _currentOrientation;
};

}  // namespace plom
