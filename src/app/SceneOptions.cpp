/*
 * Passes the user's options on to the scene in two ways: listeners react to each change, and
 * ApplyDisplayOptions() replays the display options from a list of setters. OnFirstFrame()
 * connects the listeners and fills that list but applies no value itself, so the current values
 * need a call of ApplyDisplayOptions() and UpdateFixedHeightState(). The height methods work
 * through the controller that OnCreated() adds, so OnCreated() must run before them.
 */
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
  // LocationCorrections is looked up at each measurement and not here, so it need not be ready
  // when this part is created.
  _fixedHeightController->MeasurePhoneHeight = [] { return SingletonOf<LocationCorrections>().MeasurePhoneHeight(); };
  SingletonOf<IArPlaneDetector>().DisableVerticalPlanesVisualization();
}

void SceneOptions::OnFirstFrame() {
  ApplicationOptionsManager& options = *Main().Options();
  ISceneManager& scene = SingletonOf<ISceneManager>();
  const auto applyOptionOnChange = [&](auto& optionChangedEvent, auto setter) {
    optionChangedEvent.AddListener(this, [&scene, setter](const auto& value) { std::invoke(setter, scene, value); });
  };
  // These two options are not in _displayOptionSetters, so ApplyDisplayOptions() does not replay
  // them: here they reach the scene only when they change.
  applyOptionOnChange(options.OnMeasurementSystemChanged, &ISceneManager::SetMeasurementUnits);
  applyOptionOnChange(options.OnSurfaceOffsetChanged, &ISceneManager::UpdateSurfaceOffset);

  using Options = ApplicationOptions;
  // Makes the setter apply the option each time it changes, and also when ApplyDisplayOptions() is called.
  const auto connectDisplayOption = [&](auto& optionChangedEvent, auto option, auto setter) {
    applyOptionOnChange(optionChangedEvent, setter);
    _displayOptionSetters.push_back([&scene, option, setter](const Options& currentOptions) {
      std::invoke(setter, scene, currentOptions.*option);
    });
  };
  connectDisplayOption(options.OnSceneTypeChanged, &Options::SceneType, &ISceneManager::ChangeProjectionMode);
  connectDisplayOption(options.OnProjectionLineTypeChanged, &Options::ProjectionLineType,
                       &ISceneManager::ChangeProjectionType);
  connectDisplayOption(options.OnSurfaceShadingChanged, &Options::SurfaceShadingType,
                       &ISceneManager::ChangeSurfaceShadingType);
  connectDisplayOption(options.OnProjectionAutosizeChanged, &Options::IsProjectionAutosizeEnabled,
                       &ISceneManager::ChangeProjectionAutosize);
  connectDisplayOption(options.OnLandscapeModeChanged, &Options::IsLandscapeEnabled, &ISceneManager::SetLandscapeMode);
  connectDisplayOption(options.OnOutlinesVisibilityChanged, &Options::ShowOutlines,
                       &ISceneManager::ChangeOutlinesVisiblity);

  // This setting belongs to another singleton. The lambda still takes the scene as its first
  // argument, because std::invoke passes it to every setter.
  connectDisplayOption(
      options.OnProjectionGlowChanged, &Options::IsProximityIndicatorEnabled,
      [](ISceneManager&, bool isEnabled) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isEnabled); });

  // The listener ignores the event's values, whatever their types, because
  // UpdateFixedHeightState() reads all options again.
  const auto updateFixedHeightOnChange = [&](auto& optionChangedEvent) {
    optionChangedEvent.AddListener(this, [this](const auto&...) { UpdateFixedHeightState(); });
  };
  updateFixedHeightOnChange(options.OnIsFixedHeightEnabledChanged);
  updateFixedHeightOnChange(options.OnIsGnssElevationEnabledChanged);
  updateFixedHeightOnChange(options.OnElevationPoleChanged);
  updateFixedHeightOnChange(options.OnAnntenaPositionChanged);
  updateFixedHeightOnChange(options.OnGnssModeChanged);
}

void SceneOptions::ApplyDisplayOptions() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  for (const auto& applyOption : _displayOptionSetters) applyOption(options);
  // This depends on the device's role and not on an option, so no listener above updates it. It is
  // refreshed only by this call.
  SingletonOf<PlacemarksManager>().HighlightsPlaceholders =
      SingletonOf<IdentityManager>().GetDeviceRole() == DeviceRole::SuperDevice;
}

FixedHeightState SceneOptions::GetFixedHeightState() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  if (!options.IsFixedHeightEnabled || SingletonOf<ISceneManager>().IsClearScene()) return FixedHeightState::None;
  // Only the presence of a pole height counts, not its value: 1.8 gives RelatedPoleHeight, and an
  // empty result gives RelatedUserHeight.
  return options.PhoneHeightOnPole() ? FixedHeightState::RelatedPoleHeight : FixedHeightState::RelatedUserHeight;
}

void SceneOptions::DisableFixedHeight() { _fixedHeightController->SetFixedHeightState(FixedHeightState::None); }

void SceneOptions::UpdateFixedHeightState() {
  // The height is set before the state, so that the controller does not switch to
  // RelatedPoleHeight with an old height. Without a pole it gets 0, and the state is then
  // RelatedUserHeight or None.
  _fixedHeightController->SetElevationPole(Main().CurrentOptions().PhoneHeightOnPole().value_or(0));
  _fixedHeightController->SetFixedHeightState(GetFixedHeightState());
}

void SceneOptions::VisualizePlanes() {
  auto& planeDetector = SingletonOf<IArPlaneDetector>();
  const bool arePlanesVisible = planeDetector.IsPlanesVisible();
  _log->LogInfo(arePlanesVisible ? "FSM GLOBAL ACTION Hide planes." : "FSM GLOBAL ACTION Visualize planes.");
  arePlanesVisible ? planeDetector.HidePlanes() : planeDetector.VizualizePlanes();
}

}  // namespace plom
