#include "DataCollectionStatusSpectator.h"

namespace plom {

void DataCollectionStatusSpectator::Initialize(ExecutionContext* executionContext,
                                               TemplatesCacheProvider* templatesCacheProvider) {
  if (!executionContext)
    throw std::invalid_argument("[DataCollectionStatusSpectator]: Argument executionContext is null");
  if (!templatesCacheProvider)
    throw std::invalid_argument("[DataCollectionStatusSpectator]: Argument templatesCacheProvider is null");
  _executionContext = executionContext;
  _templatesCacheProvider = templatesCacheProvider;
  _isSupported.clear();
}

std::string DataCollectionStatusSpectator::GetCompanyUniqueId() const {
  return Format("{0}_{1}", _executionContext->ActiveCompanyId(), _executionContext->ActiveCompanyTeamSlug());
}

void DataCollectionStatusSpectator::UpdateStatus() {
  SetDataCollectionButtonState(false);
  const std::string id = GetCompanyUniqueId();
  if (const auto known = _isSupported.find(id); known != _isSupported.end())
    return SetDataCollectionButtonState(known->second);
  const CompanyPtr company = _executionContext->ActiveCompany();
  if (_templatesCacheProvider->IsTemplatesLoaded(*company)) return Decide(id, company);
  auto loading = AsTask(_templatesCacheProvider->GetTemplatesForCompany(*company));
  loading.ContinueWith([this, id, company](const auto& task) {
    if (!task.IsFaulted()) Decide(id, company);  // else it is asked for again the next time
  });
  RunCoroutine(loading, *this);
}

// Another team may have become active meanwhile.
void DataCollectionStatusSpectator::Decide(const std::string& companyId, const CompanyPtr& company) {
  const bool isSupported = _isSupported[companyId] = _templatesCacheProvider->IsCompanyHasTemplates(*company);
  if (companyId == GetCompanyUniqueId()) SetDataCollectionButtonState(isSupported);
}

void DataCollectionStatusSpectator::SetDataCollectionButtonState(bool state) {
  DataCollectionButton->Object().Get<ButtonActivitySwitcher>()->SetActive(state);
}

}  // namespace plom
