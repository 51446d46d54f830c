#include "DataCollectionStatusSpectator.h"

#include "Rows.h"

namespace plom {

void DataCollectionStatusSpectator::Initialize(ExecutionContext* executionContext,
                                               TemplatesCacheProvider* templatesCacheProvider) {
  if (!executionContext)
    throw std::invalid_argument("[DataCollectionStatusSpectator]: Argument executionContext is null");
  if (!templatesCacheProvider)
    throw std::invalid_argument("[DataCollectionStatusSpectator]: Argument templatesCacheProvider is null");
  _executionContext = executionContext;
  _templatesCacheProvider = templatesCacheProvider;
}

void DataCollectionStatusSpectator::UpdateStatus() {
  SetRowActive(*DataCollectionButton, false);
  const CompanyPtr company = _executionContext->ActiveCompany();
  if (_templatesCacheProvider->IsTemplatesLoaded(*company)) return UpdateDataCollectionButton(company);
  auto loadingTask = AsTask(_templatesCacheProvider->GetTemplatesForCompany(*company));
  loadingTask.ContinueWith([this, company](const auto& task) {
    if (!task.IsFaulted()) UpdateDataCollectionButton(company);  // after a failure, the next UpdateStatus() tries again
  });
  RunCoroutine(loadingTask, *this);
}

// Ignores the result if the user has switched to another team while the templates were loading.
void DataCollectionStatusSpectator::UpdateDataCollectionButton(const CompanyPtr& company) {
  if (company == _executionContext->ActiveCompany())
    SetRowActive(*DataCollectionButton, _templatesCacheProvider->IsCompanyHasTemplates(*company));
}

}  // namespace plom
