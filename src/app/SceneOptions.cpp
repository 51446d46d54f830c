#include "SceneOptions.h"

#include "IArPlaneDetector.h"
#include "IdentityManager.h"
#include "MobileMainSceneManager.h"
#include "ProjectionsRadiusDetector.h"
#include "Scene.h"

namespace plom {

void SceneOptions::OnCreated() {
  _fixedHeight = &Object().Add<FixedHeightController>();
  SingletonOf<IArPlaneDetector>().DisableVerticalPlanesVisualization();
}

void SceneOptions::OnFirstFrame() {
  ApplicationOptionsManager& options = *Main().Options();
  ISceneManager& scene = SingletonOf<ISceneManager>();
  const auto pass = [&](auto& changed, auto setter) {
    changed.AddListener(this, [&scene, setter](const auto& value) { (scene.*setter)(value); });
  };
  pass(options.OnMeasurementSystemChanged, &ISceneManager::SetMeasurementUnits);
  pass(options.OnSceneTypeChanged, &ISceneManager::ChangeProjectionMode);
  pass(options.OnProjectionLineTypeChanged, &ISceneManager::ChangeProjectionType);
  pass(options.OnSurfaceShadingChanged, &ISceneManager::ChangeSurfaceShadingType);
  pass(options.OnProjectionAutosizeChanged, &ISceneManager::ChangeProjectionAutosize);
  pass(options.OnLandscapeModeChanged, &ISceneManager::SetLandscapeMode);
  pass(options.OnOutlinesVisibilityChanged, &ISceneManager::ChangeOutlinesVisiblity);
  pass(options.OnSurfaceOffsetChanged, &ISceneManager::UpdateSurfaceOffset);

  options.OnProjectionGlowChanged.AddListener(
      this, [](bool isEnabled) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isEnabled); });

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
  ISceneManager& scene = SingletonOf<ISceneManager>();
  scene.ChangeProjectionMode(options.SceneType);
  scene.ChangeProjectionType(options.ProjectionLineType);
  scene.ChangeSurfaceShadingType(options.SurfaceShadingType);
  scene.ChangeProjectionAutosize(options.IsProjectionAutosizeEnabled);
  scene.SetLandscapeMode(options.IsLandscapeEnabled);
  scene.ChangeOutlinesVisiblity(options.ShowOutlines);
  SingletonOf<ProjectionsRadiusDetector>().SetEnabled(options.IsProximityIndicatorEnabled);
  SingletonOf<PlacemarksManager>().MarksStandIns =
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
