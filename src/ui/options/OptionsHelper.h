// The choices of the options screen, with localised names.
#pragma once

#include "ApplicationOptions.h"
#include "WidgetEvents.h"

namespace plom {

struct OptionsHelper {
  static Choices GetLaunchStates();
  static Choices GetMeasurementSystemNames();
  static Choices GetLanguagesLocalized();
  static Choices GetGnssModes();
  static Choices GetExternalGnssProviderDetails();
  static Choices GetDirectionCalibrations();
  static Choices GetProjectionLineTypeNames();
  static Choices GetSurfaceShadingTypeNames();
  static Choices GetDepthIndicatorsTypeNames();
  static Choices GetCallouts();
};

}  // namespace plom
