#include "ApplicationOptionsManager.h"

namespace plom {
namespace {

constexpr const char* NOT_LOADED_ERROR = "Options aren't loaded, load options before call";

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
  if (!_options) throw std::logic_error(NOT_LOADED_ERROR);
  return *_options;
}

template <class T>
bool ApplicationOptionsManager::ChangeOption(T ApplicationOptions::*member, const std::type_identity_t<T>& value) {
  ApplicationOptions& options = LoadedOptions();
  // Compares complete ApplicationOptions, because their operator== ignores tiny differences between numbers.
  ApplicationOptions changedOptions = options;
  changedOptions.*member = value;
  if (changedOptions == options) return false;
  options = changedOptions;
  return true;
}

template <class T, class... Payload>
void ApplicationOptionsManager::ChangeOption(T ApplicationOptions::*member, const std::type_identity_t<T>& value,
                                             const Event<Payload...>& changedEvent) {
  if (ChangeOption(member, value)) changedEvent.Invoke(value);
}

void ApplicationOptionsManager::ChangeCustomProvider(Providers ApplicationOptionsDto::*providers,
                                                     const std::optional<Guid>& provider,
                                                     const Event<std::optional<Guid>>& changedEvent) {
  Providers& providersByCompany = LoadedOptions().*providers;
  const std::string companyKey = ActiveCompanyId();
  if (FindProvider(providersByCompany, companyKey) == provider) return;
  std::erase_if(providersByCompany, [&](const auto& entry) { return entry.first == companyKey; });
  providersByCompany.emplace_back(companyKey, provider);
  changedEvent.Invoke(provider);
}

void ApplicationOptionsManager::ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails details,
                                               bool isGnssElevationEnabled) {
  // Keeps the stored mode if this version does not support the receiver's type, because another version may support it.
  if (!IsProviderSupported(details)) gnssMode = LoadedOptions().GnssMode;
  const bool hasModeChanged = ChangeOption(&ApplicationOptions::GnssMode, gnssMode);
  const bool hasReceiverTypeChanged = ChangeOption(&ApplicationOptions::ExternalGnssProviderDetails, details);
  const bool hasElevationUseChanged = ChangeOption(&ApplicationOptions::IsGnssElevationEnabled, isGnssElevationEnabled);
  if (hasModeChanged || hasReceiverTypeChanged) OnGnssModeChanged.Invoke(gnssMode, details, isGnssElevationEnabled);
  if (hasElevationUseChanged) OnIsGnssElevationEnabledChanged.Invoke(isGnssElevationEnabled);
}

void ApplicationOptionsManager::ChangeMapProvider(MapProvider provider) {
  ChangeOption(&ApplicationOptions::MapProvider, provider, OnMapProviderChanged);
}
void ApplicationOptionsManager::ChangeCustomMapProvider(std::optional<Guid> provider) {
  ChangeCustomProvider(&ApplicationOptionsDto::CustomMapProviders, provider, OnCustomMapProviderChanged);
}
void ApplicationOptionsManager::ChangeElevationProvider(ElevationProviderViewModel provider) {
  ChangeOption(&ApplicationOptions::ElevationProvider, provider, OnElevationProviderChanged);
}
void ApplicationOptionsManager::ChangeCustomLandscapeProvider(std::optional<Guid> provider) {
  ChangeCustomProvider(&ApplicationOptionsDto::CustomElevationProviders, provider, OnCustomElevationProviderChanged);
}
void ApplicationOptionsManager::ChangeIsCompassEnabled(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsCompassEnabled, isEnabled, OnIsCompassEnabledChanged);
}
void ApplicationOptionsManager::ChangeIsFixedHeightEnabled(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsFixedHeightEnabled, isEnabled, OnIsFixedHeightEnabledChanged);
}
void ApplicationOptionsManager::ChangeMeasurementSystem(MeasurementSystem system) {
  ChangeOption(&ApplicationOptions::MeasurementSystem, system, OnMeasurementSystemChanged);
}
void ApplicationOptionsManager::ChangeLocalAuthneticationEnabled(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsLocalAuthenticationEnabled, isEnabled);
}
void ApplicationOptionsManager::ChangeIsAutoVerticalDriftAdjustmentEnabled(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsAutoVerticalDriftAdjustmentEnabled, isEnabled,
               OnIsAutoVerticalDriftAdjustmentEnabledChanged);
}
void ApplicationOptionsManager::ChangeIsTransparencySliderEnabled(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsTransparencySliderEnabled, isEnabled, OnIsTransparencySliderEnabledChanged);
}
void ApplicationOptionsManager::ChangeStartState(StartState state) {
  ChangeOption(&ApplicationOptions::StartState, state);
}
void ApplicationOptionsManager::ChangeLanguage(Language language) {
  ChangeOption(&ApplicationOptions::Language, language, OnLanguageChanged);
}
void ApplicationOptionsManager::ChangeDirectionCalibration(DirectionCalibration calibration) {
  ChangeOption(&ApplicationOptions::DirectionCalibration, calibration);
}
void ApplicationOptionsManager::ChangeAntennaPosition(const AntennaPositionOffset& offset) {
  ThrowIfNotFinite({offset.Offset.x, offset.Offset.y, offset.Offset.z});
  if (ChangeOption(&ApplicationOptions::AntennaPositionOffset, offset)) OnAnntenaPositionChanged.Invoke(offset);
}
void ApplicationOptionsManager::ChangePitViewType(PitViewType type) {
  if (!ChangeOption(&ApplicationOptions::PitViewType, type)) return;
  if (AreStoredOptionsUnreadable())
    UpdateOptions(GetOptions());
  else
    SaveOptions(LoadedOptions());
}
void ApplicationOptionsManager::ChangeLandscapeMode(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsLandscapeEnabled, isEnabled, OnLandscapeModeChanged);
}
void ApplicationOptionsManager::ChangeAccuracyGnssInfoMode(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsAccuracyGnssInfoEnabled, isEnabled, OnAccuracyGnssInfoEnabledChanged);
}
void ApplicationOptionsManager::ChangeSceneType(SceneMode mode) {
  ChangeOption(&ApplicationOptions::SceneType, mode, OnSceneTypeChanged);
}
void ApplicationOptionsManager::ChangeProjectionLineType(ProjectionType type) {
  ChangeOption(&ApplicationOptions::ProjectionLineType, type, OnProjectionLineTypeChanged);
}
void ApplicationOptionsManager::ChangeProjectionAutosize(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsProjectionAutosizeEnabled, isEnabled, OnProjectionAutosizeChanged);
}
void ApplicationOptionsManager::ChangeProjectionGlow(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsProximityIndicatorEnabled, isEnabled, OnProjectionGlowChanged);
}
void ApplicationOptionsManager::ChangeSurfaceShadingType(SurfaceShadingType type) {
  ChangeOption(&ApplicationOptions::SurfaceShadingType, type, OnSurfaceShadingChanged);
}
void ApplicationOptionsManager::ChangeDepthIndicators(DepthIndicatorsType type) {
  ChangeOption(&ApplicationOptions::DepthIndicatorsType, type, OnDepthIndicatorsTypeChanged);
}
void ApplicationOptionsManager::ChangeGnssLocation(bool isEnabled) {
  ChangeOption(&ApplicationOptions::IsGnssLocationEnabled, isEnabled, OnGnssLocationEnableChanged);
}
void ApplicationOptionsManager::ChangeSurfaceOffset(float metres) {
  ThrowIfNotFinite({metres});
  ChangeOption(&ApplicationOptions::SurfaceOffset, metres, OnSurfaceOffsetChanged);
}
void ApplicationOptionsManager::ChangePlacemarkBubbleState(CalloutState state) {
  ChangeOption(&ApplicationOptions::CalloutState, state, OnPlacemarkBubbleStateChanged);
}
void ApplicationOptionsManager::ChangeElevationPole(const ElevationPole& pole) {
  ThrowIfNotFinite({pole.Height});
  if (ChangeOption(&ApplicationOptions::ElevationPole, pole)) OnElevationPoleChanged.Invoke(pole);
}
void ApplicationOptionsManager::ChangeOutlinesVisibility(bool isVisible) {
  ChangeOption(&ApplicationOptions::ShowOutlines, isVisible, OnOutlinesVisibilityChanged);
}
void ApplicationOptionsManager::ChangeCrossSectionActivity(bool isActive) {
  ChangeOption(&ApplicationOptions::IsCrossSectionEnabled, isActive, OnCrossSectionActivityChanged);
}

void ApplicationOptionsManager::UpdateOptions(const ApplicationOptionsViewModel& newOptions) {
  LoadedOptions();
  ApplicationOptionsViewModel options = newOptions;  // a copy, because a listener may change newOptions
  std::exception_ptr firstException;
  const auto runAndStoreException = [&](auto action) {
    try {
      action();
    } catch (...) {
      if (!firstException) firstException = std::current_exception();
    }
  };
  if (AreStoredOptionsUnreadable()) runAndStoreException([&] { options = MergeWithStoredOptions(options); });

  // If a listener throws an exception, the other options are still changed.
  using Manager = ApplicationOptionsManager;
  const auto applyOption = [&]<class... Values>(void (Manager::*changeMethod)(Values...),
                                                const std::decay_t<Values>&... values) {
    runAndStoreException([&] { (this->*changeMethod)(values...); });
  };
  applyOption(&Manager::ChangeGnssMode, options.GnssMode, options.ExternalGnssProviderDetails,
              options.IsGnssElevationEnabled);
  applyOption(&Manager::ChangeMapProvider, options.MapProvider);
  applyOption(&Manager::ChangeCustomMapProvider, options.CustomMapProvider);
  applyOption(&Manager::ChangeElevationProvider, options.ElevationProvider);
  applyOption(&Manager::ChangeCustomLandscapeProvider, options.CustomElevationProvider);
  applyOption(&Manager::ChangeIsCompassEnabled, options.IsCompassEnabled);
  applyOption(&Manager::ChangeIsFixedHeightEnabled, options.IsFixedHeightEnabled);
  applyOption(&Manager::ChangeMeasurementSystem, options.MeasurementSystem);
  applyOption(&Manager::ChangeLocalAuthneticationEnabled, options.IsLocalAuthenticationEnabled);
  applyOption(&Manager::ChangeIsAutoVerticalDriftAdjustmentEnabled, options.IsAutoVerticalDriftAdjustmentEnabled);
  applyOption(&Manager::ChangeIsTransparencySliderEnabled, options.IsTransparencySliderEnabled);
  applyOption(&Manager::ChangeStartState, options.StartState);
  applyOption(&Manager::ChangeLanguage, options.Language);
  applyOption(&Manager::ChangeDirectionCalibration, options.DirectionCalibration);
  applyOption(&Manager::ChangeAntennaPosition, options.AntennaPositionOffset.value_or(AntennaPositionOffset()));
  applyOption(&Manager::ChangeLandscapeMode, options.IsLandscapeEnabled);
  applyOption(&Manager::ChangeAccuracyGnssInfoMode, options.IsAccuracyGnssInfoEnabled);
  applyOption(&Manager::ChangeSceneType, options.SceneType);
  applyOption(&Manager::ChangeProjectionLineType, options.ProjectionLineType);
  applyOption(&Manager::ChangeProjectionAutosize, options.IsProjectionAutosizeEnabled);
  applyOption(&Manager::ChangeProjectionGlow, options.IsProximityIndicatorEnabled);
  applyOption(&Manager::ChangeSurfaceShadingType, options.SurfaceShadingType);
  applyOption(&Manager::ChangeDepthIndicators, options.DepthIndicatorsType);
  applyOption(&Manager::ChangeGnssLocation, options.IsGnssLocationEnabled);
  applyOption(&Manager::ChangeSurfaceOffset, options.SurfaceOffset);
  applyOption(&Manager::ChangePlacemarkBubbleState, options.CalloutState);
  applyOption(&Manager::ChangeElevationPole, options.ElevationPole.value_or(ElevationPole()));
  applyOption(&Manager::ChangeOutlinesVisibility, options.ShowOutlines);
  applyOption(&Manager::ChangeCrossSectionActivity, options.IsCrossSectionEnabled);
  ChangeOption(&ApplicationOptions::PitViewType, options.PitViewType);
  runAndStoreException([&] { SaveOptions(LoadedOptions()); });
  if (firstException) std::rethrow_exception(firstException);
}

void ApplicationOptionsManager::CompanySwitched() {
  const ApplicationOptionsDto& options = LoadedOptions();
  CompanyPtr company;
  _executionContext->TryGetProperty("ActiveCompany", company);
  if (!company) throw std::logic_error("Company switched can't be run since active company is null");
  const std::string previousCompanyId = std::exchange(_previousCompanyId, ActiveCompanyId());
  const auto raiseIfProviderDiffers = [&](const Providers& providers, const Event<std::optional<Guid>>& changedEvent) {
    const auto provider = FindProvider(providers, _previousCompanyId);
    if (provider != FindProvider(providers, previousCompanyId)) changedEvent.Invoke(provider);
  };
  raiseIfProviderDiffers(options.CustomMapProviders, OnCustomMapProviderChanged);
  raiseIfProviderDiffers(options.CustomElevationProviders, OnCustomElevationProviderChanged);
}

std::string_view LanguageCode(Language language) {
  constexpr std::string_view CODES[]{"en", "fr", "de", "pt", "nl", "sv", "es", "ru", "ja"};
  static_assert(std::size(CODES) == EnumEntries<Language>().size(), "Each language has its code here");
  const auto index = static_cast<std::size_t>(language);
  return index < std::size(CODES) ? CODES[index] : CODES[0];
}

}  // namespace plom
