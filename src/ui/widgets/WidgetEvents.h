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

// The option that the user changes in the dialog. Several options may share one dialog.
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

// The names of the choices with their values, in the order of the list.
using Choices = JsonMap<int>;

using OnValueChangeDialogEvent = Event<DialogType, int>;
using OnValueChangeDropdownEvent = Event<int>;

// The state of a dialog. After a rotation, the screen's other variant uses it to open the same dialog again.
struct DialogDataDto {
  Choices DialogFields;
  int ActiveDialogElement = 0;
  plom::DialogType DialogType = plom::DialogType::None;
  bool IsDialogEnabled = false;
};

}  // namespace plom
