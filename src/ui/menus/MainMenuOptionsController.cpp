/*
 * Keeps an editable copy of the application options and passes the whole copy back to the options
 * manager when SaveOptions() is called. Callers change Options directly or through
 * UpdateElevationMode(), and nothing reaches the manager before the save. One elevation mode is
 * stored as two flags, and two methods here convert between the forms. The lists of choices pair a
 * localised name with the number of an enum value, so a selected number can be cast back to the
 * enum.
 */
#include "MainMenuOptionsController.h"

#include "Culture.h"
#include "Localisation.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

std::string LocaliseInUpperCase(std::string_view term) { return ToUpperForUser(Localise(term)); }
template <class T>
std::pair<std::string, int> CreateChoice(std::string name, T value) {
  return {std::move(name), static_cast<int>(value)};
}

}  // namespace

MainMenuOptionsController::MainMenuOptionsController(
    std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager)
    : _applicationOptionsManager(std::move(applicationOptionsManager)),
      _log(LogManager::GetLogger<MainMenuOptionsController>()) {
  // Tests the member, because the parameter has already been moved from. This must come before
  // GetOptions(), which dereferences the pointer.
  ThrowIfEmpty(_applicationOptionsManager, "applicationOptionsManager");
  Options = _applicationOptionsManager->GetOptions();
}

void MainMenuOptionsController::SaveOptions() const {
  if (!_applicationOptionsManager->IsOptionsLoaded())
    return _log->LogWarning("The quick options are not saved: none are loaded until a company is selected.");
  _applicationOptionsManager->TryUpdateOptions(Options);
}

ElevationMode MainMenuOptionsController::GetCurrentElevationMode() const {
  // Fixed height wins if both flags are set, so every combination of flags gives exactly one mode.
  if (Options.IsFixedHeightEnabled) return ElevationMode::FixedHeight;
  return Options.IsAutoVerticalDriftAdjustmentEnabled ? ElevationMode::VerticalDrift : ElevationMode::None;
}

// Writes both flags each time, so at most one is true afterwards: FixedHeight gives true and
// false, None gives false and false.
void MainMenuOptionsController::UpdateElevationMode(ElevationMode mode) {
  Options.IsFixedHeightEnabled = mode == ElevationMode::FixedHeight;
  Options.IsAutoVerticalDriftAdjustmentEnabled = mode == ElevationMode::VerticalDrift;
}

Choices MainMenuOptionsController::GetElevationModeNames() {
  return {CreateChoice(LocaliseInUpperCase("Options/auto_vertical_drift_adjustment"), ElevationMode::VerticalDrift),
          CreateChoice(LocaliseInUpperCase("Options/fixed_height_button"), ElevationMode::FixedHeight),
          CreateChoice(LocaliseInUpperCase("Options/no_correct"), ElevationMode::None)};
}

Choices MainMenuOptionsController::GetSceneTypes() {
  return {CreateChoice(LocaliseInUpperCase("SceneType/smart_projection"), SceneMode::SmartProjections),
          CreateChoice(LocaliseInUpperCase("SceneType/infrastructure"), SceneMode::Infrastructure),
          CreateChoice(Localise("SceneType/above_ground"), SceneMode::Projections),
          CreateChoice(Localise("SceneType/surface_line"), SceneMode::ProjectionsOnly)};
}

}  // namespace plom
