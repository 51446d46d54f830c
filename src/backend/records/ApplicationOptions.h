// The application's options, in two forms: the defaults of a company, and the options that the phone stores.
#pragma once

#include <glm/glm.hpp>
#include <optional>
#include <string>

#include "Json.h"

// In JSON, a vector is {"x": …, "y": …, "z": …}.
namespace glm {
template <class Visitor>
constexpr void DescribeRecord(vec3*, Visitor&& visit) {
  visit(std::string_view("x"), &vec3::x);
  visit(std::string_view("y"), &vec3::y);
  visit(std::string_view("z"), &vec3::z);
}
}  // namespace glm

namespace plom {

enum class GnssMode { Internal, ExternalWithPrecissionDetection, ExternalOnly };
PLOM_DESCRIBE_ENUM(GnssMode, Internal, ExternalWithPrecissionDetection, ExternalOnly)

enum class ExternalGnssProviderDetails { Bluetooth, MockIntegration, GnssDirect };
PLOM_DESCRIBE_ENUM(ExternalGnssProviderDetails, Bluetooth, MockIntegration, GnssDirect)
// Returns false for a provider that this version of the application lacks. Options that another version has stored may
// contain such a provider.
bool IsProviderSupported(ExternalGnssProviderDetails details);

enum class PitViewType { Cylinder, Pit, Portal };
PLOM_DESCRIBE_ENUM(PitViewType, Cylinder, Pit, Portal)

enum class MapProvider { ArcGis, Bing, Street, Hybrid };
PLOM_DESCRIBE_ENUM(MapProvider, ArcGis, Bing, Street, Hybrid)

enum class ElevationProviderViewModel { Bing };
PLOM_DESCRIBE_ENUM(ElevationProviderViewModel, Bing)

enum class LandscapeTilesProviderType { ArcGis, Bing };
PLOM_DESCRIBE_ENUM(LandscapeTilesProviderType, ArcGis, Bing)

enum class MeasurementSystem { Metric, Imperial };
PLOM_DESCRIBE_ENUM(MeasurementSystem, Metric, Imperial)

enum class StartState { Map, Calibration };
PLOM_DESCRIBE_ENUM(StartState, Map, Calibration)

enum class Language { English, French, German, Portuguese, Dutch, Swedish, Spanish, Russian, Japanese };
PLOM_DESCRIBE_ENUM(Language, English, French, German, Portuguese, Dutch, Swedish, Spanish, Russian, Japanese)

enum class DirectionCalibration { Walk, Plom };
PLOM_DESCRIBE_ENUM(DirectionCalibration, Walk, Plom)

enum class SceneMode { SmartProjections, Infrastructure, Projections, Visible, ProjectionsOnly };
PLOM_DESCRIBE_ENUM(SceneMode, SmartProjections, Infrastructure, Projections, Visible, ProjectionsOnly)

enum class ProjectionType { Dashed, Solid };
PLOM_DESCRIBE_ENUM(ProjectionType, Dashed, Solid)

enum class SurfaceShadingType { Plain, Wireframe, Grid, EdgeOutlines };
PLOM_DESCRIBE_ENUM(SurfaceShadingType, Plain, Wireframe, Grid, EdgeOutlines)

enum class DepthIndicatorsType { SurfaceOffset, DepthAttribute, None };
PLOM_DESCRIBE_ENUM(DepthIndicatorsType, SurfaceOffset, DepthAttribute, None)

enum class CalloutState { None, ActionBarOverlay, BubbleTop, BubbleCenter, BubbleBottom, Text };
PLOM_DESCRIBE_ENUM(CalloutState, None, ActionBarOverlay, BubbleTop, BubbleCenter, BubbleBottom, Text)

enum class AntennaPlacement { Pole, ShoulderPole, Head, Shoulder, NearDevice, VestPocket, Belt };
PLOM_DESCRIBE_ENUM(AntennaPlacement, Pole, ShoulderPole, Head, Shoulder, NearDevice, VestPocket, Belt)

// How heights are corrected. The menus show this as a single choice, but the options store it in two flags:
// IsFixedHeightEnabled and IsAutoVerticalDriftAdjustmentEnabled.
enum class ElevationMode { VerticalDrift, FixedHeight, None };
PLOM_DESCRIBE_ENUM(ElevationMode, VerticalDrift, FixedHeight, None)
enum class ElevationPoleMode { None, Custom, System };
PLOM_DESCRIBE_ENUM(ElevationPoleMode, None, Custom, System)

struct AntennaPositionOffset {
  glm::vec3 Offset{0, 0.1f, 0};  // metres from the device: x right, y up, z forward
  plom::AntennaPlacement AntennaPlacement = plom::AntennaPlacement::NearDevice;

  bool operator==(const AntennaPositionOffset& other) const;  // ignores differences of less than 1e-5 m
};
PLOM_DESCRIBE(AntennaPositionOffset, Offset, AntennaPlacement)

struct ElevationPole {
  bool IsEnabled = false;
  float Height = 0;  // metres

  bool operator==(const ElevationPole&) const = default;
};
PLOM_DESCRIBE(ElevationPole, IsEnabled, Height)

// The options that ApplicationOptionsViewModel and ApplicationOptionsDto have in common. By default, all are zero,
// false or absent.
struct ApplicationOptions {
  plom::GnssMode GnssMode{};
  plom::PitViewType PitViewType{};
  plom::MapProvider MapProvider{};
  ElevationProviderViewModel ElevationProvider{};
  bool IsCompassEnabled = false;
  bool IsFixedHeightEnabled = false;
  plom::MeasurementSystem MeasurementSystem{};
  bool IsLocalAuthenticationEnabled = false;
  bool IsAutoVerticalDriftAdjustmentEnabled = false;
  plom::ExternalGnssProviderDetails ExternalGnssProviderDetails{};
  bool IsTransparencySliderEnabled = false;
  bool IsGnssElevationEnabled = false;
  plom::StartState StartState{};
  plom::Language Language{};
  plom::DirectionCalibration DirectionCalibration{};
  std::optional<plom::AntennaPositionOffset> AntennaPositionOffset;
  bool IsLandscapeEnabled = false;
  bool IsAccuracyGnssInfoEnabled = false;
  SceneMode SceneType{};
  ProjectionType ProjectionLineType{};
  bool IsProjectionAutosizeEnabled = false;
  bool IsProximityIndicatorEnabled = false;
  plom::SurfaceShadingType SurfaceShadingType{};
  plom::DepthIndicatorsType DepthIndicatorsType{};
  bool IsGnssLocationEnabled = false;
  float SurfaceOffset = 0;  // metres
  plom::CalloutState CalloutState{};
  std::optional<plom::ElevationPole> ElevationPole;
  bool ShowOutlines = false;
  bool IsCrossSectionEnabled = false;

  // Returns the phone's height above the ground in metres if the phone and the receiver are mounted on a pole that
  // stands on the ground. Absent if no pole is used, if GnssMode is not ExternalOnly, or if the entered height is
  // implausible.
  std::optional<float> PhoneHeightOnPole() const;
  // Compares all options. Differences of less than 10 × 2^-24 m between the surface offsets are ignored.
  bool operator==(const ApplicationOptions& other) const;
};
PLOM_DESCRIBE(ApplicationOptions, GnssMode, PitViewType, MapProvider, ElevationProvider, IsCompassEnabled,
              IsFixedHeightEnabled, MeasurementSystem, IsLocalAuthenticationEnabled,
              IsAutoVerticalDriftAdjustmentEnabled, ExternalGnssProviderDetails, IsTransparencySliderEnabled,
              IsGnssElevationEnabled, StartState, Language, DirectionCalibration, AntennaPositionOffset,
              IsLandscapeEnabled, IsAccuracyGnssInfoEnabled, SceneType, ProjectionLineType, IsProjectionAutosizeEnabled,
              IsProximityIndicatorEnabled, SurfaceShadingType, DepthIndicatorsType, IsGnssLocationEnabled,
              SurfaceOffset, CalloutState, ElevationPole, ShowOutlines, IsCrossSectionEnabled)

// Returns the options that are used before any are loaded, and for companies that send none.
ApplicationOptions BuiltInOptions();

// The default options of one company, with its own map and terrain providers. The options screens use this type, too.
struct ApplicationOptionsViewModel final : ApplicationOptions {
  std::optional<Guid> CustomMapProvider;
  std::optional<Guid> CustomElevationProvider;

  ApplicationOptionsViewModel() = default;
  explicit ApplicationOptionsViewModel(const ApplicationOptions& shared) : ApplicationOptions(shared) {}
  bool operator==(const ApplicationOptionsViewModel&) const = default;
};
PLOM_DESCRIBE_DERIVED(ApplicationOptionsViewModel, ApplicationOptions, CustomMapProvider, CustomElevationProvider)

// The options that the phone stores for all companies. Custom providers have keys of the form "companyId_teamSlug".
struct ApplicationOptionsDto final : ApplicationOptions {
  JsonMap<std::optional<Guid>> CustomMapProviders;
  JsonMap<std::optional<Guid>> CustomElevationProviders;
  std::string GnssBridgeId;
  std::string GnssBridgeName;

  ApplicationOptionsDto() { ShowOutlines = true; }
  // The result has no custom providers. The caller adds the custom providers of all companies.
  static ApplicationOptionsDto MapFromViewModel(const ApplicationOptionsViewModel& viewModel);
};
PLOM_DESCRIBE_DERIVED(ApplicationOptionsDto, ApplicationOptions, CustomMapProviders, CustomElevationProviders,
                      GnssBridgeId, GnssBridgeName)

}  // namespace plom
