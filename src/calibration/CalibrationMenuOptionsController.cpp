#include "CalibrationMenuOptionsController.h"

#include "ExecutionContext.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::array STANDARD_PROVIDERS{"ESRI", "BING", "STREET", "HYBRID"};  // indexed by MapProvider

}  // namespace

void CalibrationMenuOptionsController::Initialize(
    std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager) {
  ThrowIfEmpty(applicationOptionsManager, "applicationOptionsManager");
  _applicationOptionsManager = std::move(applicationOptionsManager);
  FillProviderChoices();
  const std::array providerOptions{PortraitProviderOption, LandscapeProviderOption};
  for (std::size_t i = 0; i < providerOptions.size(); ++i) {
    providerOptions[i]->Init(_providerChoices, ChosenProviderIndex(), DialogType::MapProviderSelection);
    providerOptions[i]->OnValueChangeEvent.AddListener(this, [this, otherOption = providerOptions[1 - i]](int choice) {
      ChangeMapProvider(choice);
      otherOption->UpdateActiveStateName(choice);
    });
  }
}

void CalibrationMenuOptionsController::FillProviderChoices() {
  for (const char* name : STANDARD_PROVIDERS)
    _providerChoices.emplace_back(name, static_cast<int>(_providerChoices.size()));
  for (const auto& [id, name] : ExecutionContext::Instance().ActiveCompany()->CustomMapTilesProviders)
    if (const auto provider = Guid::Parse(id)) {
      _providerChoices.emplace_back(name, static_cast<int>(_providerChoices.size()));
      _customProviders.push_back(*provider);
    }
}

// Returns the index of the provider that the user has chosen. If this is a custom provider that the company no longer
// has, returns the index of the standard provider chosen before.
int CalibrationMenuOptionsController::ChosenProviderIndex() const {
  const ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  const auto customProvider = std::ranges::find(_customProviders, options.CustomMapProvider.value_or(Guid()));
  if (customProvider == _customProviders.end()) return static_cast<int>(options.MapProvider);
  return static_cast<int>(STANDARD_PROVIDERS.size()) + static_cast<int>(customProvider - _customProviders.begin());
}

void CalibrationMenuOptionsController::ChangeMapProvider(int choice) {
  ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  const auto standardCount = static_cast<int>(STANDARD_PROVIDERS.size());
  if (choice < standardCount) {
    options.MapProvider = static_cast<MapProvider>(choice);
    options.CustomMapProvider.reset();
  } else {
    options.CustomMapProvider = _customProviders.at(static_cast<std::size_t>(choice - standardCount));
  }
  _applicationOptionsManager->UpdateOptions(options);
  MapProviderChangedEvent.Invoke(options.MapProvider);
}

}  // namespace plom
