// Lets the user choose the provider of the calibration map: a standard one or one of the company's own.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "OptionWithDialog.h"

namespace plom {

class CalibrationMenuOptionsController : public Component {
 public:
  Ref<OptionWithDialog> MapProviderPortraitScreen, MapProviderLanscapeScreen;
  Event<MapProvider> MapProviderChangedEvent;  // also raised for custom providers: the options contain the chosen one

  void Initialize(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

 private:
  void FillChoices();
  int CurrentChoice() const;
  void ChangeMapProvider(int choice);

  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  Choices _providerChoices;
  std::vector<Guid> _customProviders;  // the company's own providers, listed after the standard ones
};

}  // namespace plom
