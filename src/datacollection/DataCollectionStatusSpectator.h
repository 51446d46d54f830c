// Enables the menu's button "New object" only if the active team has templates.
#pragma once

#include "ExecutionContext.h"
#include "TemplatesCacheProvider.h"

namespace plom {

class DataCollectionStatusSpectator : public Component {
 public:
  Ref<SceneObject> DataCollectionButton;

  void Initialize(ExecutionContext* executionContext, TemplatesCacheProvider* templatesCacheProvider);
  void UpdateStatus();  // call it each time the menu is shown

 private:
  void UpdateDataCollectionButton(const CompanyPtr& company);

  Ref<ExecutionContext> _executionContext;
  Ref<TemplatesCacheProvider> _templatesCacheProvider;
};

}  // namespace plom
