// What the scene's info bubble asks of the one that tells about the pit.
#pragma once

#include "ApplicationOptions.h"
#include "Component.h"
#include "IInfoBubble.h"

namespace plom {

class IPitViewBubble : public IInfoBubble {
 public:
  Event<> OnCloseButtonClicked;
  Event<> OnPitViewConfigurationRequested;
  virtual void SetMeasurementSystem(MeasurementSystem system) = 0;
};

// On the pit's own object: the cursor knows it by that.
class PitViewTarget : public Component {};

}  // namespace plom
