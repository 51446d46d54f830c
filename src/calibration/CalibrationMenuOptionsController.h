// The choice of the pictures on the calibration map: the standard ones and the company's own.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "OptionWithDialog.h"

namespace plom {

class CalibrationMenuOptionsController : public Component {
 public:
  Ref<OptionWithDialog> MapProviderPortraitScreen, MapProviderLanscapeScreen;
  Event<MapProvider> MapProviderChangedEvent;  // the options tell the rest

  void Initialize(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

 private:
  void FillChoices();
  int CurrentChoice() const;
  void ChangeMapProvider(int number);

  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  Choices _names;
  std::vector<Guid> _customProviders;  // numbered behind the standard ones
};

}  // namespace plom
