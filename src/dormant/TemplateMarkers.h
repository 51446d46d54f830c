// Small components for templates of scene objects. Most of them only describe their object, for example by the
// permission that a button needs.
#pragma once

#include "Culture.h"
#include "Graphics2d.h"
#include "InfoBubbleSwitcher.h"
#include "PlacemarkData.h"
#include "Slider.h"

namespace plom {

// Stores which permission the user needs for a control.
struct PermissionMarker : Component {
  Permission ButtonPermissionType = Permission::AttributeChanges;
};

// Stores which type of info bubble its object is.
struct InfoBubbleDataContainer : Component {
  InfoBubbleState BubbleType = InfoBubbleState::SceneToolsBubble;
  PlacemarkInfoBubbleAdapter* BubbleInstance() const { return Object().Get<PlacemarkInfoBubbleAdapter>(); }
};

// Stores for which displays an object is made: for a phone's opaque display, or for a transparent display through which
// the user sees the surroundings.
struct DisplayDependentObjectActivator : Component {
  bool OpaqueDisplay = true, TransparentDisplay = false;
};

// Shows the value of a slider as text.
struct SliderValueToText : Component {
  void SetText(const Slider& slider) const {
    Object().Get<TextGraphic>()->SetText(FormatNumberForUser(slider.Value(), 0, 2));
  }
};

// The position and direction of a user. Angles are in degrees.
struct DirectionInfo {
  Vector3 Position{0}, Direction{0};
  float AverageAngle = 0, CameraRotation = 0, LastDetectedRotation = 0;
};

}  // namespace plom
