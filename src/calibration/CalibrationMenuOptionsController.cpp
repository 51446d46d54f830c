#include "CalibrationMenuOptionsController.h"

#include "ExecutionContext.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::array STANDARD_PROVIDERS{"ESRI", "BING", "STREET", "HYBRID"};  // by MapProvider

}  // namespace

void CalibrationMenuOptionsController::Initialize(
    std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager) {
  ThrowIfEmpty(applicationOptionsManager, "applicationOptionsManager");
  _applicationOptionsManager = std::move(applicationOptionsManager);
  FillChoices();
  const std::array rows{MapProviderPortraitScreen, MapProviderLanscapeScreen};
  for (std::size_t i = 0; i < rows.size(); ++i) {
    rows[i]->Init(_names, CurrentChoice(), DialogType::MapProviderSelection);
    rows[i]->OnValueChangeEvent.AddListener(this, [this, other = rows[1 - i]](int number) {
      ChangeMapProvider(number);
      other->UpdateActiveStateName(number);
    });
  }
}

void CalibrationMenuOptionsController::FillChoices() {
  for (const char* name : STANDARD_PROVIDERS) _names.emplace_back(name, static_cast<int>(_names.size()));
  for (const auto& [id, name] : ExecutionContext::Instance().ActiveCompany()->CustomMapTilesProviders)
    if (const auto provider = Guid::Parse(id)) {
      _names.emplace_back(name, static_cast<int>(_names.size()));
      _customProviders.push_back(*provider);
    }
}

// The standard provider where the company no longer has the one that was chosen.
int CalibrationMenuOptionsController::CurrentChoice() const {
  const ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  const auto custom = std::ranges::find(_customProviders, options.CustomMapProvider.value_or(Guid()));
  if (custom == _customProviders.end()) return static_cast<int>(options.MapProvider);
  return static_cast<int>(STANDARD_PROVIDERS.size()) + static_cast<int>(custom - _customProviders.begin());
}

void CalibrationMenuOptionsController::ChangeMapProvider(int number) {
  ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  const auto standard = static_cast<int>(STANDARD_PROVIDERS.size());
  if (number < standard) {
    options.MapProvider = static_cast<MapProvider>(number);
    options.CustomMapProvider.reset();
  } else {
    options.CustomMapProvider = _customProviders.at(static_cast<std::size_t>(number - standard));
  }
  _applicationOptionsManager->UpdateOptions(options);
  MapProviderChangedEvent.Invoke(options.MapProvider);
}

}  // namespace plom
