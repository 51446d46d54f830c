// Components that only say what their object is, for a template's own use, and a record of a direction.
#pragma once

#include "Culture.h"
#include "Graphics2d.h"
#include "InfoBubbleSwitcher.h"
#include "PlacemarkData.h"
#include "Slider.h"

namespace plom {

// Which right a control stands for.
struct PermissionMarker : Component {
  Permission ButtonPermissionType = Permission::AttributeChanges;
};

// Which kind of bubble an object carries.
struct InfoBubbleDataContainer : Component {
  InfoBubbleState BubbleType = InfoBubbleState::SceneToolsBubble;
  PlacemarkInfoBubbleAdapter* BubbleInstance() const { return Object().Get<PlacemarkInfoBubbleAdapter>(); }
};

// On which displays an object is of use: a phone's, or one that the user looks through.
struct DisplayDependentObjectActivator : Component {
  bool OpaqueDisplay = true, TransparentDisplay = false;
};

// A text that tells a slider's value.
struct SliderValueToText : Component {
  void SetText(const Slider& slider) const {
    Object().Get<TextGraphic>()->SetText(NumberForUser(slider.Value(), 0, 2));
  }
};

// Where somebody stood and looked; degrees.
struct DirectionInfo {
  Vector3 Position{0}, Direction{0};
  float AverageAngle = 0, CameraRotation = 0, LastDetectedRotation = 0;
};

}  // namespace plom
