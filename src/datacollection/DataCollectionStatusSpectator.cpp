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
  if (_templatesCacheProvider->IsTemplatesLoaded(*company)) return Decide(company);
  auto loading = AsTask(_templatesCacheProvider->GetTemplatesForCompany(*company));
  loading.ContinueWith([this, company](const auto& task) {
    if (!task.IsFaulted()) Decide(company);  // else it is asked for again the next time
  });
  RunCoroutine(loading, *this);
}

// Another team may have become active meanwhile.
void DataCollectionStatusSpectator::Decide(const CompanyPtr& company) {
  if (company == _executionContext->ActiveCompany())
    SetRowActive(*DataCollectionButton, _templatesCacheProvider->IsCompanyHasTemplates(*company));
}

}  // namespace plom
