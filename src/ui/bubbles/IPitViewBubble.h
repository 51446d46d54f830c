// The interface between InfoBubbleController and the bubble of the pit view.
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

// Marks the scene object of the pit view. While the cursor is on it, the bubble of the pit view is shown.
class PitViewTarget : public Component {};

}  // namespace plom
