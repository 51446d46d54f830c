// Events and records that several widgets exchange.
#pragma once

#include <string>

#include "Event.h"
#include "Json.h"
#include "RectTransform.h"
#include "SceneObject.h"

namespace plom {

using SceneObjectEvent = Event<SceneObject&>;
using SceneEventOnSelected = Event<RectTransform&>;

// The option that a dialog chooses for.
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

// Names of choices with their values, in the order in which they are shown.
using Choices = JsonMap<int>;

using OnValueChangeDialogEvent = Event<DialogType, int>;
using OnValueChangeDropdownEvent = Event<int>;

// An open dialog on its way from one screen to that of the other orientation.
struct DialogDataDto {
  Choices DialogFields;
  int ActiveDialogElement = 0;
  plom::DialogType DialogType = plom::DialogType::None;
  bool IsDialogEnabled = false;
};

}  // namespace plom
