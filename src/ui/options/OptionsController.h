// The options on three tabs. It works on a copy: what was changed counts when the screen closes or the phone sleeps.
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
  Event<> OnCloseButtonEvent;                  // whoever opened the screen destroys it
  std::array<Ref<SceneObject>, 3> Containers;  // the lists of each region
  std::array<Ref<Button>, 3> Tabs;
  Ref<DialogWindowController> Dialog;
  Ref<TextGraphic> Title;

  // Once, right after opening it.
  void Show(const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager);
  const ApplicationOptionsViewModel& GetActualData() const { return _options; }
  void EnableContainer(OptionRegion region);
  void CloseMenu();  // writes what was changed; the screen closes even when that fails
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;

 private:
  void Write() const;
  SceneObject& List(OptionRegion region) const { return *Containers[static_cast<std::size_t>(region)]; }
  void AddRows();
  void SpeakChosenLanguage();
  void AddSceneRows();
  void AddSystemRows();
  void AddGnssRows();
  template <class T>
  OptionWithDialog& AddChoice(OptionRegion region, const char* name, DialogType dialog, T ApplicationOptions::*option,
                              Choices choices);
  Toggle& AddSwitch(OptionRegion region, const char* name, bool ApplicationOptions::*option);
  template <class T>
  void AddProvider(const char* name, DialogType dialog, Choices builtIn, const JsonMap<std::string>& custom,
                   T ApplicationOptions::*provider, std::optional<Guid> ApplicationOptionsViewModel::*customProvider);
  void OnPositionModeSwitched();
  void ShowGnssRows();
  void UpdateFixedHeightMode();
  bool IsExternalOnly() const { return _options.GnssMode == GnssMode::ExternalOnly; }

  const LogPtr _log = LogManager::GetLogger<OptionsController>();
  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  ApplicationOptionsViewModel _options;
  GnssMode _shownMode = GnssMode::Internal;  // as the rows follow it
  Ref<SceneObject> _integrationType, _directionCalibration;
  Ref<Toggle> _gnssElevation;
  Ref<AntennaPoleController> _pole;
  Ref<AntennaPositionController> _antenna;
  std::optional<bool> _isLying;  // as it is arranged
};

void BuildOptionsMenu(SceneObject& root);

}  // namespace plom
