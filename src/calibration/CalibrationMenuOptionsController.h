// Lets the user choose the provider of the calibration map: a standard one or one of the company's own.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "OptionWithDialog.h"

namespace plom {

class CalibrationMenuOptionsController : public Component {
 public:
  Ref<OptionWithDialog> MapProviderPortraitScreen, MapProviderLanscapeScreen;
  Event<MapProvider> MapProviderChangedEvent;  // raised for custom providers, too: read those from the options

  void Initialize(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

 private:
  void FillChoices();
  int CurrentChoice() const;
  void ChangeMapProvider(int choice);

  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  Choices _providerChoices;
  std::vector<Guid> _customProviders;  // their choices follow the standard ones
};

}  // namespace plom
