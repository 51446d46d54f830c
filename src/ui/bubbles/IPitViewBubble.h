// The interface between InfoBubbleController and the bubble of the pit.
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

// Marks the object of the pit, so that it is recognised under the cursor.
class PitViewTarget : public Component {};

}  // namespace plom
