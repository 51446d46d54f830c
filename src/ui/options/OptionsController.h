// The options screen with three tabs. It edits a copy of the options, which is saved when the screen closes or the
// application is paused.
#pragma once

#include "AntennaPoleController.h"
#include "AntennaPositionController.h"
#include "Company.h"
#include "LogManager.h"
#include "ProviderChoices.h"

namespace plom {

enum class OptionRegion { Scene, System, Gnss };

class OptionsController : public Component {
 public:
  Event<> OnCloseButtonEvent;                // raised when the screen closes; its owner must destroy it
  std::array<Ref<SceneObject>, 3> RowLists;  // the list of rows in each tab
  std::array<Ref<Button>, 3> Tabs;
  Ref<DialogWindowController> Dialog;
  Ref<TextGraphic> Title;

  // Adds the rows for these options. Call this only once, right after creating the screen.
  void Show(const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager);
  // Returns the options with the user's changes, also if they are not saved yet.
  const ApplicationOptionsViewModel& GetActualData() const { return _options; }
  void EnableContainer(OptionRegion region);  // shows the rows of this tab
  void CloseMenu();                           // saves the options; the screen closes even if that fails
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;

 private:
  void SaveOptions() const;
  SceneObject& RowListOf(OptionRegion region) const { return *RowLists[static_cast<std::size_t>(region)]; }
  void AddRows();
  void ShowTextsInSelectedLanguage();
  void AddSceneRows();
  void AddSystemRows();
  void AddGnssRows();
  template <class T>
  OptionWithDialog& AddChoiceOptionRow(OptionRegion region, const char* name, DialogType dialogType,
                                       T ApplicationOptions::*option, Choices choices);
  Toggle& AddToggleOptionRow(OptionRegion region, const char* name, bool ApplicationOptions::*option);
  template <class T>
  void AddProviderRow(const char* name, DialogType dialogType, Choices builtInProviders,
                      const JsonMap<std::string>& customProviderNames, T ApplicationOptions::*builtInProviderOption,
                      std::optional<Guid> ApplicationOptionsViewModel::*customProviderOption);
  void OnPositionModeSwitched();
  void EnableGnssRowsForMode();
  // Selects the fixed phone height if the phone is on a pole, otherwise the automatic height correction.
  void UpdateFixedHeightMode();
  bool IsGnssExternalOnly() const { return _options.GnssMode == GnssMode::ExternalOnly; }

  const LogPtr _log = LogManager::GetLogger<OptionsController>();
  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  ApplicationOptionsViewModel _options;
  GnssMode _gnssModeOfRows = GnssMode::Internal;  // the mode for which the rows are enabled
  Ref<SceneObject> _integrationTypeRow, _directionCalibrationRow;
  Ref<Toggle> _gnssElevationToggle;
  Ref<AntennaPoleController> _poleEditor;
  Ref<AntennaPositionController> _antennaEditor;
  std::optional<bool> _isLayoutLandscape;  // orientation of the current layout
};

void BuildOptionsMenu(SceneObject& root);

}  // namespace plom
