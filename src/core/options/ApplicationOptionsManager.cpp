#include "ApplicationOptionsManager.h"

namespace plom {
namespace {

constexpr const char* NOT_LOADED = "Options aren't loaded, load options before call";

using Providers = JsonMap<std::optional<Guid>>;

// Throws for infinite numbers and NaN, because the JSON file cannot store them.
void ThrowIfNotFinite(std::initializer_list<float> metres) {
  for (const float number : metres)
    if (!std::isfinite(number)) throw std::invalid_argument("An option in metres has to be a finite number.");
}

}  // namespace

ApplicationOptionsManager::ApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                                     std::shared_ptr<IExecutionContext> executionContext)
    : BaseApplicationOptionsManager(std::move(store), std::move(executionContext)) {}

ApplicationOptionsDto& ApplicationOptionsManager::LoadedOptions() {
  if (!_options) throw std::logic_error(NOT_LOADED);
  return *_options;
}

template <class T>
bool ApplicationOptionsManager::Change(T ApplicationOptions::*member, const std::type_identity_t<T>& value) {
  ApplicationOptions& options = LoadedOptions();
  ApplicationOptions changed = options;
  changed.*member = value;
  if (changed == options) return false;  // operator== ignores tiny differences
  options = changed;
  return true;
}

template <class T, class... Payload>
void ApplicationOptionsManager::Change(T ApplicationOptions::*member, const std::type_identity_t<T>& value,
                                       const Event<Payload...>& changed) {
  if (Change(member, value)) changed.Invoke(value);
}

void ApplicationOptionsManager::ChangeProvider(Providers ApplicationOptionsDto::*providers,
                                               const std::optional<Guid>& value,
                                               const Event<std::optional<Guid>>& changed) {
  Providers& allProviders = LoadedOptions().*providers;
  const std::string company = ActiveCompanyId();
  if (ProviderOf(allProviders, company) == value) return;
  std::erase_if(allProviders, [&](const auto& entry) { return entry.first == company; });
  allProviders.emplace_back(company, value);
  changed.Invoke(value);
}

void ApplicationOptionsManager::ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails details,
                                               bool isGnssElevationEnabled) {
  // If this version does not support the receiver's type, the stored mode stays, for a version that does.
  if (!IsSupported(details)) gnssMode = LoadedOptions().GnssMode;
  const bool hasModeChanged = Change(&ApplicationOptions::GnssMode, gnssMode);
  const bool hasProviderChanged = Change(&ApplicationOptions::ExternalGnssProviderDetails, details);
  const bool hasElevationChanged = Change(&ApplicationOptions::IsGnssElevationEnabled, isGnssElevationEnabled);
  if (hasModeChanged || hasProviderChanged) OnGnssModeChanged.Invoke(gnssMode, details, isGnssElevationEnabled);
  if (hasElevationChanged) OnIsGnssElevationEnabledChanged.Invoke(isGnssElevationEnabled);
}

void ApplicationOptionsManager::ChangeMapProvider(MapProvider provider) {
  Change(&ApplicationOptions::MapProvider, provider, OnMapProviderChanged);
}
void ApplicationOptionsManager::ChangeCustomMapProvider(std::optional<Guid> provider) {
  ChangeProvider(&ApplicationOptionsDto::CustomMapProviders, provider, OnCustomMapProviderChanged);
}
void ApplicationOptionsManager::ChangeElevationProvider(ElevationProviderViewModel provider) {
  Change(&ApplicationOptions::ElevationProvider, provider, OnElevationProviderChanged);
}
void ApplicationOptionsManager::ChangeCustomLandscapeProvider(std::optional<Guid> provider) {
  ChangeProvider(&ApplicationOptionsDto::CustomElevationProviders, provider, OnCustomElevationProviderChanged);
}
void ApplicationOptionsManager::ChangeIsCompassEnabled(bool isEnabled) {
  Change(&ApplicationOptions::IsCompassEnabled, isEnabled, OnIsCompassEnabledChanged);
}
void ApplicationOptionsManager::ChangeIsFixedHeightEnabled(bool isEnabled) {
  Change(&ApplicationOptions::IsFixedHeightEnabled, isEnabled, OnIsFixedHeightEnabledChanged);
}
void ApplicationOptionsManager::ChangeMeasurementSystem(MeasurementSystem system) {
  Change(&ApplicationOptions::MeasurementSystem, system, OnMeasurementSystemChanged);
}
void ApplicationOptionsManager::ChangeLocalAuthneticationEnabled(bool isEnabled) {
  Change(&ApplicationOptions::IsLocalAuthenticationEnabled, isEnabled);
}
void ApplicationOptionsManager::ChangeIsAutoVerticalDriftAdjustmentEnabled(bool isEnabled) {
  Change(&ApplicationOptions::IsAutoVerticalDriftAdjustmentEnabled, isEnabled,
         OnIsAutoVerticalDriftAdjustmentEnabledChanged);
}
void ApplicationOptionsManager::ChangeIsTransparencySliderEnabled(bool isEnabled) {
  Change(&ApplicationOptions::IsTransparencySliderEnabled, isEnabled, OnIsTransparencySliderEnabledChanged);
}
void ApplicationOptionsManager::ChangeStartState(StartState state) { Change(&ApplicationOptions::StartState, state); }
void ApplicationOptionsManager::ChangeLanguage(Language language) {
  Change(&ApplicationOptions::Language, language, OnLanguageChanged);
}
void ApplicationOptionsManager::ChangeDirectionCalibration(DirectionCalibration calibration) {
  Change(&ApplicationOptions::DirectionCalibration, calibration);
}
void ApplicationOptionsManager::ChangeAntennaPosition(const AntennaPositionOffset& offset) {
  ThrowIfNotFinite({offset.Offset.x, offset.Offset.y, offset.Offset.z});
  if (Change(&ApplicationOptions::AntennaPositionOffset, offset)) OnAnntenaPositionChanged.Invoke(offset);
}
void ApplicationOptionsManager::ChangePitViewType(PitViewType type) {
  if (!Change(&ApplicationOptions::PitViewType, type)) return;
  if (IsStoreUnread())
    UpdateOptions(GetOptions());
  else
    SaveOptions(LoadedOptions());
}
void ApplicationOptionsManager::ChangeLandscapeMode(bool isEnabled) {
  Change(&ApplicationOptions::IsLandscapeEnabled, isEnabled, OnLandscapeModeChanged);
}
void ApplicationOptionsManager::ChangeAccuracyGnssInfoMode(bool isEnabled) {
  Change(&ApplicationOptions::IsAccuracyGnssInfoEnabled, isEnabled, OnAccuracyGnssInfoEnabledChanged);
}
void ApplicationOptionsManager::ChangeSceneType(SceneMode mode) {
  Change(&ApplicationOptions::SceneType, mode, OnSceneTypeChanged);
}
void ApplicationOptionsManager::ChangeProjectionLineType(ProjectionType type) {
  Change(&ApplicationOptions::ProjectionLineType, type, OnProjectionLineTypeChanged);
}
void ApplicationOptionsManager::ChangeProjectionAutosize(bool isEnabled) {
  Change(&ApplicationOptions::IsProjectionAutosizeEnabled, isEnabled, OnProjectionAutosizeChanged);
}
void ApplicationOptionsManager::ChangeProjectionGlow(bool isEnabled) {
  Change(&ApplicationOptions::IsProximityIndicatorEnabled, isEnabled, OnProjectionGlowChanged);
}
void ApplicationOptionsManager::ChangeSurfaceShadingType(SurfaceShadingType type) {
  Change(&ApplicationOptions::SurfaceShadingType, type, OnSurfaceShadingChanged);
}
void ApplicationOptionsManager::ChangeDepthIndicators(DepthIndicatorsType type) {
  Change(&ApplicationOptions::DepthIndicatorsType, type, OnDepthIndicatorsTypeChanged);
}
void ApplicationOptionsManager::ChangeGnssLocation(bool isEnabled) {
  Change(&ApplicationOptions::IsGnssLocationEnabled, isEnabled, OnGnssLocationEnableChanged);
}
void ApplicationOptionsManager::ChangeSurfaceOffset(float metres) {
  ThrowIfNotFinite({metres});
  Change(&ApplicationOptions::SurfaceOffset, metres, OnSurfaceOffsetChanged);
}
void ApplicationOptionsManager::ChangePlacemarkBubbleState(CalloutState state) {
  Change(&ApplicationOptions::CalloutState, state, OnPlacemarkBubbleStateChanged);
}
void ApplicationOptionsManager::ChangeElevationPole(const ElevationPole& pole) {
  ThrowIfNotFinite({pole.Height});
  if (Change(&ApplicationOptions::ElevationPole, pole)) OnElevationPoleChanged.Invoke(pole);
}
void ApplicationOptionsManager::ChangeOutlinesVisibility(bool isVisible) {
  Change(&ApplicationOptions::ShowOutlines, isVisible, OnOutlinesVisibilityChanged);
}
void ApplicationOptionsManager::ChangeCrossSectionActivity(bool isActive) {
  Change(&ApplicationOptions::IsCrossSectionEnabled, isActive, OnCrossSectionActivityChanged);
}

void ApplicationOptionsManager::UpdateOptions(const ApplicationOptionsViewModel& newOptions) {
  LoadedOptions();
  ApplicationOptionsViewModel options = newOptions;  // a listener may change the caller's object
  std::exception_ptr firstFailure;
  const auto attempt = [&](auto action) {
    try {
      action();
    } catch (...) {
      if (!firstFailure) firstFailure = std::current_exception();
    }
  };
  if (IsStoreUnread()) attempt([&] { options = MergeWithStored(options); });

  // If a listener throws an exception, the other options are still changed.
  using Manager = ApplicationOptionsManager;
  const auto apply = [&]<class... Values>(void (Manager::*change)(Values...), const std::decay_t<Values>&... values) {
    attempt([&] { (this->*change)(values...); });
  };
  apply(&Manager::ChangeGnssMode, options.GnssMode, options.ExternalGnssProviderDetails,
        options.IsGnssElevationEnabled);
  apply(&Manager::ChangeMapProvider, options.MapProvider);
  apply(&Manager::ChangeCustomMapProvider, options.CustomMapProvider);
  apply(&Manager::ChangeElevationProvider, options.ElevationProvider);
  apply(&Manager::ChangeCustomLandscapeProvider, options.CustomElevationProvider);
  apply(&Manager::ChangeIsCompassEnabled, options.IsCompassEnabled);
  apply(&Manager::ChangeIsFixedHeightEnabled, options.IsFixedHeightEnabled);
  apply(&Manager::ChangeMeasurementSystem, options.MeasurementSystem);
  apply(&Manager::ChangeLocalAuthneticationEnabled, options.IsLocalAuthenticationEnabled);
  apply(&Manager::ChangeIsAutoVerticalDriftAdjustmentEnabled, options.IsAutoVerticalDriftAdjustmentEnabled);
  apply(&Manager::ChangeIsTransparencySliderEnabled, options.IsTransparencySliderEnabled);
  apply(&Manager::ChangeStartState, options.StartState);
  apply(&Manager::ChangeLanguage, options.Language);
  apply(&Manager::ChangeDirectionCalibration, options.DirectionCalibration);
  apply(&Manager::ChangeAntennaPosition, options.AntennaPositionOffset.value_or(AntennaPositionOffset()));
  apply(&Manager::ChangeLandscapeMode, options.IsLandscapeEnabled);
  apply(&Manager::ChangeAccuracyGnssInfoMode, options.IsAccuracyGnssInfoEnabled);
  apply(&Manager::ChangeSceneType, options.SceneType);
  apply(&Manager::ChangeProjectionLineType, options.ProjectionLineType);
  apply(&Manager::ChangeProjectionAutosize, options.IsProjectionAutosizeEnabled);
  apply(&Manager::ChangeProjectionGlow, options.IsProximityIndicatorEnabled);
  apply(&Manager::ChangeSurfaceShadingType, options.SurfaceShadingType);
  apply(&Manager::ChangeDepthIndicators, options.DepthIndicatorsType);
  apply(&Manager::ChangeGnssLocation, options.IsGnssLocationEnabled);
  apply(&Manager::ChangeSurfaceOffset, options.SurfaceOffset);
  apply(&Manager::ChangePlacemarkBubbleState, options.CalloutState);
  apply(&Manager::ChangeElevationPole, options.ElevationPole.value_or(ElevationPole()));
  apply(&Manager::ChangeOutlinesVisibility, options.ShowOutlines);
  apply(&Manager::ChangeCrossSectionActivity, options.IsCrossSectionEnabled);
  Change(&ApplicationOptions::PitViewType, options.PitViewType);
  attempt([&] { SaveOptions(LoadedOptions()); });
  if (firstFailure) std::rethrow_exception(firstFailure);
}

void ApplicationOptionsManager::CompanySwitched() {
  const ApplicationOptionsDto& options = LoadedOptions();
  CompanyPtr company;
  _executionContext->TryGetProperty("ActiveCompany", company);
  if (!company) throw std::logic_error("Company switched can't be run since active company is null");
  const std::string previousCompanyId = std::exchange(_previousCompanyId, ActiveCompanyId());
  const auto raiseIfDifferent = [&](const Providers& providers, const Event<std::optional<Guid>>& changed) {
    const auto provider = ProviderOf(providers, _previousCompanyId);
    if (provider != ProviderOf(providers, previousCompanyId)) changed.Invoke(provider);
  };
  raiseIfDifferent(options.CustomMapProviders, OnCustomMapProviderChanged);
  raiseIfDifferent(options.CustomElevationProviders, OnCustomElevationProviderChanged);
}

std::string_view LanguageCode(Language language) {
  constexpr std::string_view CODES[]{"en", "fr", "de", "pt", "nl", "sv", "es", "ru", "ja"};
  static_assert(std::size(CODES) == EnumEntries<Language>().size(), "Each language has its code here");
  const auto index = static_cast<std::size_t>(language);
  return index < std::size(CODES) ? CODES[index] : CODES[0];
}

}  // namespace plom
