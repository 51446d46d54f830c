// Lets a menu's button for new placemarks be pressed only where the active team has templates for them.
#pragma once

#include "ExecutionContext.h"
#include "TemplatesCacheProvider.h"

namespace plom {

class DataCollectionStatusSpectator : public Component {
 public:
  Ref<SceneObject> DataCollectionButton;

  void Initialize(ExecutionContext* executionContext, TemplatesCacheProvider* templatesCacheProvider);
  void UpdateStatus();  // each time the menu is shown

 private:
  void Decide(const CompanyPtr& company);

  Ref<ExecutionContext> _executionContext;
  Ref<TemplatesCacheProvider> _templatesCacheProvider;
};

}  // namespace plom
