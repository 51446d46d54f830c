// A company and one of its teams. The signed-in device has access to both.
#pragma once

#include "ApplicationOptions.h"
#include "InspectionForms.h"

namespace plom {

enum class RealityCaptureProvider { Undefined, Quorvprocess, Autodesk };
PLOM_DESCRIBE_ENUM(RealityCaptureProvider, Undefined, Quorvprocess, Autodesk)

struct SceneLayerViewModel {
  Guid Id;
  std::string Name;
  bool DisabledByDefault = false;
  std::string LayerColor;  // hexadecimal; may be empty
};
PLOM_DESCRIBE(SceneLayerViewModel, Id, Name, DisabledByDefault, LayerColor)

// A company's inspection forms. Reading skips invalid forms and logs a warning for each.
struct InspectionFormList : std::vector<InspectionFormViewModel> {};
template <>
struct JsonConverter<InspectionFormList> {
  static InspectionFormList Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const InspectionFormList& forms);
};

struct CompanyViewModel {
  Guid Id;
  std::string Slug;
  std::string Name;
  std::string LogoUrl;
  double DefaultLatitude = 0;
  double DefaultLongitude = 0;
  std::int32_t DefaultZoom = 0;
  JsonMap<std::string> CustomMapTilesProviders;        // id to display name
  JsonMap<std::string> CustomElevationTilesProviders;  // id to display name
  InspectionFormList InspectionForms;
  std::vector<SceneLayerViewModel> Layers;
  double SufficientAccuracy = 0;  // metres: a fix with a larger error is not accurate enough
  std::optional<double> DataCollectionMinAccuracy;
  double AllowedAccuracyCalculationError = 0;  // metres: tolerated distance between a fix and the scene's position
  std::optional<ApplicationOptionsViewModel> ApplicationOptions{ApplicationOptionsViewModel(BuiltInOptions())};
  std::string TeamSlug;  // "default" marks a company's default team
  std::string TeamName;
  std::string TeamLogoUrl;
  bool IsBrandedTeam = false;
  std::string Disclaimer;
  plom::RealityCaptureProvider RealityCaptureProvider{};
  bool UseLidar = false;
};
PLOM_DESCRIBE(CompanyViewModel, Id, Slug, Name, LogoUrl, DefaultLatitude, DefaultLongitude, DefaultZoom,
              CustomMapTilesProviders, CustomElevationTilesProviders, InspectionForms, Layers, SufficientAccuracy,
              DataCollectionMinAccuracy, AllowedAccuracyCalculationError, ApplicationOptions, TeamSlug, TeamName,
              TeamLogoUrl, IsBrandedTeam, Disclaimer, RealityCaptureProvider, UseLidar)

using CompanyPtr = std::shared_ptr<const CompanyViewModel>;

}  // namespace plom
