// Changes the user's options. Most options have an event, which is raised after a change. Main thread only.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "TypedEvents.h"

namespace plom {

// The bool of GnssModeChangedEvent is true if the heights of GNSS positions are used.
using GnssModeChangedEvent = Event<GnssMode, ExternalGnssProviderDetails, bool>;
using IsGnssElevationEnabledEvent = BooleanEvent;
using MapProviderChangedEvent = Event<MapProvider>;
using CustomMapProviderChangedEvent = Event<std::optional<Guid>>;
using ElevationProviderChangedEvent = Event<ElevationProviderViewModel>;
using CustomElevationProviderChangedEvent = Event<std::optional<Guid>>;
using IsCompassEnabledChangedEvent = BooleanEvent;
using IsFixedHeightEnabledChangedEvent = BooleanEvent;
using MeasurementSystemChangedEvent = Event<MeasurementSystem>;
using IsAutoVerticalDriftAdjustmentEnabledChangedEvent = BooleanEvent;
using IsTransparencySliderEnabledEvent = BooleanEvent;
using LanguageChangedEvent = Event<Language>;
using AntennaPositionOffsetEvent = Event<const AntennaPositionOffset&>;
using IsGnssLocationEnabledEvent = BooleanEvent;
using IsAccuracyGnssInfoEnabledEvent = BooleanEvent;
using SceneTypeChangedEvent = Event<SceneMode>;
using ProjectionLineTypeChangedEvent = Event<ProjectionType>;
using IsProjectionAutosizeChangedEvent = BooleanEvent;
using IsProximityIndicatorChangedEvent = BooleanEvent;
using SurfaceShadingTypeChangedEvent = Event<SurfaceShadingType>;
using IsDepthIndicatorsChangedEvent = Event<DepthIndicatorsType>;
using PlacemarkInfoBubbleStateChangedEvent = Event<CalloutState>;
using ElevationPoleChangedEvent = Event<const ElevationPole&>;

// The Change methods do nothing if the new value equals the current one. Otherwise, they change the option, and raise
// its event at once, if it has one. They throw std::logic_error if the options are not loaded, and
// std::invalid_argument for metres that are not finite. Call UpdateOptions() to save the changes. Only
// ChangePitViewType() saves the options itself.
class ApplicationOptionsManager : public BaseApplicationOptionsManager {
 public:
  explicit ApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                     std::shared_ptr<IExecutionContext> executionContext = SessionProperties());

  GnssModeChangedEvent OnGnssModeChanged;
  IsGnssElevationEnabledEvent OnIsGnssElevationEnabledChanged;
  MapProviderChangedEvent OnMapProviderChanged;
  CustomMapProviderChangedEvent OnCustomMapProviderChanged;
  ElevationProviderChangedEvent OnElevationProviderChanged;
  CustomElevationProviderChangedEvent OnCustomElevationProviderChanged;
  IsCompassEnabledChangedEvent OnIsCompassEnabledChanged;
  IsFixedHeightEnabledChangedEvent OnIsFixedHeightEnabledChanged;
  MeasurementSystemChangedEvent OnMeasurementSystemChanged;
  IsAutoVerticalDriftAdjustmentEnabledChangedEvent OnIsAutoVerticalDriftAdjustmentEnabledChanged;
  IsTransparencySliderEnabledEvent OnIsTransparencySliderEnabledChanged;
  LanguageChangedEvent OnLanguageChanged;
  AntennaPositionOffsetEvent OnAnntenaPositionChanged;
  IsGnssLocationEnabledEvent OnLandscapeModeChanged;
  IsAccuracyGnssInfoEnabledEvent OnAccuracyGnssInfoEnabledChanged;
  SceneTypeChangedEvent OnSceneTypeChanged;
  ProjectionLineTypeChangedEvent OnProjectionLineTypeChanged;
  IsProjectionAutosizeChangedEvent OnProjectionAutosizeChanged;
  IsProximityIndicatorChangedEvent OnProjectionGlowChanged;
  SurfaceShadingTypeChangedEvent OnSurfaceShadingChanged;
  IsDepthIndicatorsChangedEvent OnDepthIndicatorsTypeChanged;
  IsGnssLocationEnabledEvent OnGnssLocationEnableChanged;
  FloatEvent OnSurfaceOffsetChanged;  // metres
  PlacemarkInfoBubbleStateChangedEvent OnPlacemarkBubbleStateChanged;
  ElevationPoleChangedEvent OnElevationPoleChanged;
  BooleanEvent OnOutlinesVisibilityChanged;
  BooleanEvent OnCrossSectionActivityChanged;

  void ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails details, bool isGnssElevationEnabled);
  void ChangeMapProvider(MapProvider provider);
  void ChangeCustomMapProvider(std::optional<Guid> provider);  // of map tiles, for the active company and team
  void ChangeElevationProvider(ElevationProviderViewModel provider);
  void ChangeCustomLandscapeProvider(std::optional<Guid> provider);  // of elevations, for the active company and team
  void ChangeIsCompassEnabled(bool isEnabled);
  void ChangeIsFixedHeightEnabled(bool isEnabled);
  void ChangeMeasurementSystem(MeasurementSystem system);
  void ChangeLocalAuthneticationEnabled(bool isEnabled);
  void ChangeIsAutoVerticalDriftAdjustmentEnabled(bool isEnabled);
  void ChangeIsTransparencySliderEnabled(bool isEnabled);
  void ChangeStartState(StartState state);
  void ChangeLanguage(Language language);
  void ChangeDirectionCalibration(DirectionCalibration calibration);
  void ChangeAntennaPosition(const AntennaPositionOffset& offset);
  void ChangePitViewType(PitViewType type);
  void ChangeLandscapeMode(bool isEnabled);
  void ChangeAccuracyGnssInfoMode(bool isEnabled);
  void ChangeSceneType(SceneMode mode);
  void ChangeProjectionLineType(ProjectionType type);
  void ChangeProjectionAutosize(bool isEnabled);
  void ChangeProjectionGlow(bool isEnabled);
  void ChangeSurfaceShadingType(SurfaceShadingType type);
  void ChangeDepthIndicators(DepthIndicatorsType type);
  void ChangeGnssLocation(bool isEnabled);
  void ChangeSurfaceOffset(float metres);
  void ChangePlacemarkBubbleState(CalloutState state);
  void ChangeElevationPole(const ElevationPole& pole);
  void ChangeOutlinesVisibility(bool isVisible);
  void ChangeCrossSectionActivity(bool isActive);

  // If the change of an option throws an exception, still changes and saves the other options. Rethrows the first
  // exception at the end.
  void UpdateOptions(const ApplicationOptionsViewModel& newOptions) override;
  void CompanySwitched() override;

 private:
  ApplicationOptionsDto& LoadedOptions();

  template <class T, class... Payload>
  void ChangeOption(T ApplicationOptions::*member, const std::type_identity_t<T>& value,
                    const Event<Payload...>& changedEvent);
  template <class T>
  bool ChangeOption(T ApplicationOptions::*member, const std::type_identity_t<T>& value);
  void ChangeCustomTilesProvider(JsonMap<std::optional<Guid>> ApplicationOptionsDto::*providers,
                                 const std::optional<Guid>& provider, const Event<std::optional<Guid>>& changedEvent);
};

// Returns the language's two-letter code, such as "en". The files with the application's texts have this code in their
// names.
std::string_view LanguageCode(Language language);

}  // namespace plom
