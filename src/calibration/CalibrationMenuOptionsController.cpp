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
  FillChoices();
  const std::array rows{MapProviderPortraitScreen, MapProviderLanscapeScreen};
  for (std::size_t i = 0; i < rows.size(); ++i) {
    rows[i]->Init(_providerChoices, CurrentChoice(), DialogType::MapProviderSelection);
    rows[i]->OnValueChangeEvent.AddListener(this, [this, other = rows[1 - i]](int choice) {
      ChangeMapProvider(choice);
      other->UpdateActiveStateName(choice);
    });
  }
}

void CalibrationMenuOptionsController::FillChoices() {
  for (const char* name : STANDARD_PROVIDERS)
    _providerChoices.emplace_back(name, static_cast<int>(_providerChoices.size()));
  for (const auto& [id, name] : ExecutionContext::Instance().ActiveCompany()->CustomMapTilesProviders)
    if (const auto provider = Guid::Parse(id)) {
      _providerChoices.emplace_back(name, static_cast<int>(_providerChoices.size()));
      _customProviders.push_back(*provider);
    }
}

// Returns the standard provider if the company no longer has the custom one that the user chose.
int CalibrationMenuOptionsController::CurrentChoice() const {
  const ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  const auto custom = std::ranges::find(_customProviders, options.CustomMapProvider.value_or(Guid()));
  if (custom == _customProviders.end()) return static_cast<int>(options.MapProvider);
  return static_cast<int>(STANDARD_PROVIDERS.size()) + static_cast<int>(custom - _customProviders.begin());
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
