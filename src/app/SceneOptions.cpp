#include "SceneOptions.h"

#include "IArPlaneDetector.h"
#include "IdentityManager.h"
#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "ProjectionsRadiusDetector.h"
#include "Scene.h"

namespace plom {

void SceneOptions::OnCreated() {
  _fixedHeight = &Object().Add<FixedHeightController>();
  _fixedHeight->MeasureHeight = [] { return SingletonOf<LocationCorrections>().MeasureHeight(); };
  SingletonOf<IArPlaneDetector>().DisableVerticalPlanesVisualization();
}

void SceneOptions::OnFirstFrame() {
  ApplicationOptionsManager& options = *Main().Options();
  ISceneManager& scene = SingletonOf<ISceneManager>();
  const auto pass = [&](auto& changed, auto setter) {
    changed.AddListener(this, [&scene, setter](const auto& value) { std::invoke(setter, scene, value); });
  };
  pass(options.OnMeasurementSystemChanged, &ISceneManager::SetMeasurementUnits);
  pass(options.OnSurfaceOffsetChanged, &ISceneManager::UpdateSurfaceOffset);

  // How the scene is shown: at each change, and as ApplyDisplayOptions finds it.
  using Options = ApplicationOptions;
  const auto show = [&](auto& changed, auto option, auto setter) {
    pass(changed, setter);
    _display.push_back([&scene, option, setter](const Options& now) { std::invoke(setter, scene, now.*option); });
  };
  show(options.OnSceneTypeChanged, &Options::SceneType, &ISceneManager::ChangeProjectionMode);
  show(options.OnProjectionLineTypeChanged, &Options::ProjectionLineType, &ISceneManager::ChangeProjectionType);
  show(options.OnSurfaceShadingChanged, &Options::SurfaceShadingType, &ISceneManager::ChangeSurfaceShadingType);
  show(options.OnProjectionAutosizeChanged, &Options::IsProjectionAutosizeEnabled,
       &ISceneManager::ChangeProjectionAutosize);
  show(options.OnLandscapeModeChanged, &Options::IsLandscapeEnabled, &ISceneManager::SetLandscapeMode);
  show(options.OnOutlinesVisibilityChanged, &Options::ShowOutlines, &ISceneManager::ChangeOutlinesVisiblity);

  show(options.OnProjectionGlowChanged, &Options::IsProximityIndicatorEnabled,
       [](ISceneManager&, bool isEnabled) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isEnabled); });

  const auto fix = [&](auto& changed) {
    changed.AddListener(this, [this](const auto&...) { UpdateFixedHeightState(); });
  };
  fix(options.OnIsFixedHeightEnabledChanged);
  fix(options.OnIsGnssElevationEnabledChanged);
  fix(options.OnElevationPoleChanged);
  fix(options.OnAnntenaPositionChanged);
  fix(options.OnGnssModeChanged);
}

void SceneOptions::ApplyDisplayOptions() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  for (const auto& show : _display) show(options);
  SingletonOf<PlacemarksManager>().HighlightsPlaceholders =
      SingletonOf<IdentityManager>().GetDeviceRole() == DeviceRole::SuperDevice;
}

FixedHeightState SceneOptions::GetFixedHeightState() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  if (!options.IsFixedHeightEnabled || SingletonOf<ISceneManager>().IsClearScene()) return FixedHeightState::None;
  return options.HeightOnPole() ? FixedHeightState::RelatedPoleHeight : FixedHeightState::RelatedUserHeight;
}

void SceneOptions::ReleaseHeight() { _fixedHeight->SetFixedHeightState(FixedHeightState::None); }

void SceneOptions::UpdateFixedHeightState() {
  _fixedHeight->SetElevationPole(Main().CurrentOptions().HeightOnPole().value_or(0));
  _fixedHeight->SetFixedHeightState(GetFixedHeightState());
}

void SceneOptions::VisualizePlanes() {
  auto& planes = SingletonOf<IArPlaneDetector>();
  const bool areVisible = planes.IsPlanesVisible();
  _log->LogInfo(areVisible ? "FSM GLOBAL ACTION Hide planes." : "FSM GLOBAL ACTION Visualize planes.");
  areVisible ? planes.HidePlanes() : planes.VizualizePlanes();
}

}  // namespace plom
