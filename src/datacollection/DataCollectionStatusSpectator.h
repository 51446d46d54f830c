// Lets a menu's button for new placemarks be pressed only where the active team has templates for them.
#pragma once

#include "ButtonStates.h"
#include "ExecutionContext.h"
#include "TemplatesCacheProvider.h"

namespace plom {

class DataCollectionStatusSpectator : public Component {
 public:
  Ref<Button> DataCollectionButton;  // with a ButtonActivitySwitcher

  void Initialize(ExecutionContext* executionContext, TemplatesCacheProvider* templatesCacheProvider);
  void UpdateStatus();  // each time the menu is shown
  void SetDataCollectionButtonState(bool state);

 private:
  std::string GetCompanyUniqueId() const;
  void Decide(const std::string& companyId, const CompanyPtr& company);

  Ref<ExecutionContext> _executionContext;
  Ref<TemplatesCacheProvider> _templatesCacheProvider;
  std::map<std::string, bool> _isSupported;  // by company and team; only real answers
};

}  // namespace plom
