/*
 * Offers one list of map providers through two option controls, one for portrait and one for
 * landscape, and keeps both in step with the stored options. A choice is an index into that list:
 * the standard providers come first and the company's own follow, and the conversions between
 * index and option rely on this order. A choice in either control is stored, announced by the
 * event and then shown in the other control.
 */
#include "CalibrationMenuOptionsController.h"

#include "ExecutionContext.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::array STANDARD_MAP_PROVIDERS{"ESRI", "BING", "STREET", "HYBRID"};  // indexed by MapProvider

}  // namespace

void CalibrationMenuOptionsController::Initialize(
    std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager) {
  ThrowIfEmpty(applicationOptionsManager, "applicationOptionsManager");
  _applicationOptionsManager = std::move(applicationOptionsManager);
  FillMapProviderChoices();
  const std::array providerOptions{PortraitMapProviderOption, LandscapeMapProviderOption};
  for (std::size_t i = 0; i < providerOptions.size(); ++i) {
    providerOptions[i]->Init(_mapProviderChoices, ChosenMapProviderIndex(), DialogType::MapProviderSelection);
    // With exactly two controls, 1 - i is the other one: 0 gives 1 and 1 gives 0.
    providerOptions[i]->OnValueChangeEvent.AddListener(this, [this, otherOption = providerOptions[1 - i]](int choice) {
      ChangeMapProvider(choice);
      otherOption->UpdateActiveStateName(choice);
    });
  }
}

void CalibrationMenuOptionsController::FillMapProviderChoices() {
  for (const char* name : STANDARD_MAP_PROVIDERS)
    _mapProviderChoices.emplace_back(name, static_cast<int>(_mapProviderChoices.size()));
  for (const auto& [id, name] : ExecutionContext::Instance().ActiveCompany()->CustomMapTilesProviders)
    if (const auto providerId = Guid::Parse(id)) {
      // A provider whose id cannot be parsed goes into neither list, so custom provider n stays
      // choice 4 + n.
      _mapProviderChoices.emplace_back(name, static_cast<int>(_mapProviderChoices.size()));
      _customMapProviders.push_back(*providerId);
    }
}

// Returns the index of the provider that the user has chosen. If this is a custom provider that the company no longer
// has, returns the index of the standard provider chosen before.
int CalibrationMenuOptionsController::ChosenMapProviderIndex() const {
  const ApplicationOptionsViewModel applicationOptions = _applicationOptionsManager->GetOptions();
  const auto customProvider =
      std::ranges::find(_customMapProviders, applicationOptions.CustomMapProvider.value_or(Guid()));
  if (customProvider == _customMapProviders.end()) return static_cast<int>(applicationOptions.MapProvider);
  return static_cast<int>(STANDARD_MAP_PROVIDERS.size()) +
         static_cast<int>(customProvider - _customMapProviders.begin());
}

void CalibrationMenuOptionsController::ChangeMapProvider(int choice) {
  ApplicationOptionsViewModel applicationOptions = _applicationOptionsManager->GetOptions();
  const auto standardProviderCount = static_cast<int>(STANDARD_MAP_PROVIDERS.size());
  if (choice < standardProviderCount) {
    applicationOptions.MapProvider = static_cast<MapProvider>(choice);
    // ChosenMapProviderIndex() looks at the custom provider first, so an old one left here would
    // win over the new standard choice.
    applicationOptions.CustomMapProvider.reset();
  } else {
    // MapProvider keeps its former value as the fallback for a custom provider that disappears.
    // Choice 5, for example, is custom provider 5 - 4 = 1.
    applicationOptions.CustomMapProvider =
        _customMapProviders.at(static_cast<std::size_t>(choice - standardProviderCount));
  }
  _applicationOptionsManager->UpdateOptions(applicationOptions);
  MapProviderChangedEvent.Invoke(applicationOptions.MapProvider);
}

}  // namespace plom
