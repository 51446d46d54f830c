// Events and data types that several widgets share.
#pragma once

#include <string>

#include "Event.h"
#include "Json.h"
#include "RectTransform.h"
#include "SceneObject.h"

namespace plom {

using SceneObjectEvent = Event<SceneObject&>;
using SceneEventOnSelected = Event<RectTransform&>;

// Identifies the option that the user changes in a dialog, because several options may share one dialog.
enum class DialogType {
  None,
  LaunchScreenSelection,
  MeasurementSystemSelection,
  LanguageSelection,
  PositioningModeSelection,
  IntegrationTypeSelection,
  DirectionTypeSelection,
  MapProviderSelection,
  CustomSurfaceSelection,
  ProjectionModeSelection,
  HeightCorrectionSelection,
  ProjectionLineTypeSelection,
  DepthIndicatorTypeSelection,
  SurfaceShadingTypeSelection,
  ElevationProviderSelection,
  AccuracyBubbleAnchorSelection,
  ElevationPoleTypeSelected
};

// The choices in a dialog: their names and values, in the order of the dialog's list.
using Choices = JsonMap<int>;

using OnValueChangeDialogEvent = Event<DialogType, int>;
using OnValueChangeDropdownEvent = Event<int>;

// The state of a dialog. After a rotation, the screen for the new orientation uses this state to open the same dialog.
struct DialogDataDto {
  Choices DialogFields;
  int ActiveDialogElement = 0;  // value of the active choice
  plom::DialogType DialogType = plom::DialogType::None;
  bool IsDialogEnabled = false;
};

}  // namespace plom
