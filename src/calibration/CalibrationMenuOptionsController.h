// Lets the user choose the provider of the calibration map: a standard one or one of the company's own.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "OptionWithDialog.h"

namespace plom {

class CalibrationMenuOptionsController : public Component {
 public:
  Ref<OptionWithDialog> PortraitMapProviderOption, LandscapeMapProviderOption;
  Event<MapProvider> MapProviderChangedEvent;  // raised after each choice. A custom provider is only in the options

  void Initialize(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

 private:
  void FillMapProviderChoices();
  int ChosenMapProviderIndex() const;
  void ChangeMapProvider(int choice);

  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  Choices _mapProviderChoices;
  std::vector<Guid> _customMapProviders;  // the company's own providers, listed after the standard ones
};

}  // namespace plom
