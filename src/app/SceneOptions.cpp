#include "SceneOptions.h"

#include "IArPlaneDetector.h"
#include "IdentityManager.h"
#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "ProjectionsRadiusDetector.h"
#include "Scene.h"

namespace plom {

void SceneOptions::OnCreated() {
  _fixedHeightController = &Object().Add<FixedHeightController>();
  _fixedHeightController->MeasureHeight = [] { return SingletonOf<LocationCorrections>().MeasureHeight(); };
  SingletonOf<IArPlaneDetector>().DisableVerticalPlanesVisualization();
}

void SceneOptions::OnFirstFrame() {
  ApplicationOptionsManager& options = *Main().Options();
  ISceneManager& scene = SingletonOf<ISceneManager>();
  const auto applyOnChange = [&](auto& changed, auto setter) {
    changed.AddListener(this, [&scene, setter](const auto& value) { std::invoke(setter, scene, value); });
  };
  applyOnChange(options.OnMeasurementSystemChanged, &ISceneManager::SetMeasurementUnits);
  applyOnChange(options.OnSurfaceOffsetChanged, &ISceneManager::UpdateSurfaceOffset);

  // The following options are also applied by ApplyDisplayOptions().
  using Options = ApplicationOptions;
  const auto applyDisplayOption = [&](auto& changed, auto option, auto setter) {
    applyOnChange(changed, setter);
    _displayOptions.push_back(
        [&scene, option, setter](const Options& current) { std::invoke(setter, scene, current.*option); });
  };
  applyDisplayOption(options.OnSceneTypeChanged, &Options::SceneType, &ISceneManager::ChangeProjectionMode);
  applyDisplayOption(options.OnProjectionLineTypeChanged, &Options::ProjectionLineType,
                     &ISceneManager::ChangeProjectionType);
  applyDisplayOption(options.OnSurfaceShadingChanged, &Options::SurfaceShadingType,
                     &ISceneManager::ChangeSurfaceShadingType);
  applyDisplayOption(options.OnProjectionAutosizeChanged, &Options::IsProjectionAutosizeEnabled,
                     &ISceneManager::ChangeProjectionAutosize);
  applyDisplayOption(options.OnLandscapeModeChanged, &Options::IsLandscapeEnabled, &ISceneManager::SetLandscapeMode);
  applyDisplayOption(options.OnOutlinesVisibilityChanged, &Options::ShowOutlines,
                     &ISceneManager::ChangeOutlinesVisiblity);

  applyDisplayOption(
      options.OnProjectionGlowChanged, &Options::IsProximityIndicatorEnabled,
      [](ISceneManager&, bool isEnabled) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isEnabled); });

  const auto updateHeightOnChange = [&](auto& changed) {
    changed.AddListener(this, [this](const auto&...) { UpdateFixedHeightState(); });
  };
  updateHeightOnChange(options.OnIsFixedHeightEnabledChanged);
  updateHeightOnChange(options.OnIsGnssElevationEnabledChanged);
  updateHeightOnChange(options.OnElevationPoleChanged);
  updateHeightOnChange(options.OnAnntenaPositionChanged);
  updateHeightOnChange(options.OnGnssModeChanged);
}

void SceneOptions::ApplyDisplayOptions() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  for (const auto& apply : _displayOptions) apply(options);
  SingletonOf<PlacemarksManager>().HighlightsPlaceholders =
      SingletonOf<IdentityManager>().GetDeviceRole() == DeviceRole::SuperDevice;
}

FixedHeightState SceneOptions::GetFixedHeightState() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  if (!options.IsFixedHeightEnabled || SingletonOf<ISceneManager>().IsClearScene()) return FixedHeightState::None;
  return options.HeightOnPole() ? FixedHeightState::RelatedPoleHeight : FixedHeightState::RelatedUserHeight;
}

void SceneOptions::ReleaseHeight() { _fixedHeightController->SetFixedHeightState(FixedHeightState::None); }

void SceneOptions::UpdateFixedHeightState() {
  _fixedHeightController->SetElevationPole(Main().CurrentOptions().HeightOnPole().value_or(0));
  _fixedHeightController->SetFixedHeightState(GetFixedHeightState());
}

void SceneOptions::VisualizePlanes() {
  auto& planes = SingletonOf<IArPlaneDetector>();
  const bool areVisible = planes.IsPlanesVisible();
  _log->LogInfo(areVisible ? "FSM GLOBAL ACTION Hide planes." : "FSM GLOBAL ACTION Visualize planes.");
  areVisible ? planes.HidePlanes() : planes.VizualizePlanes();
}

}  // namespace plom
