#include "SearchController.h"

#include "Culture.h"
#include "Screens.h"

namespace plom {

void SearchController::OnCreated() {
  SearchInputField->ValueChanged.AddListener(this, [this](const std::string& keyword) {
    Filter(keyword);
    if (!_companies.empty()) ScrollToTop(*_companies.front()->Object().Parent());
  });
  ClearButton->Clicked.AddListener(this, [this] { SearchInputField->SetText(""); });
}

void SearchController::Initialize(std::vector<Ref<CompanyButtonController>> companies) {
  _companies = std::move(companies);
  Filter(SearchInputField->Text());
}

void SearchController::Filter(const std::string& keyword) {
  ClearButton->Object().SetActive(!keyword.empty());
  SceneObject* lastRowUnderline = nullptr;
  for (const auto& companyButton : _companies) {
    const bool isVisible = keyword.empty() || ContainsForUser(companyButton->TeamName->Text(), keyword) ||
                           ContainsForUser(companyButton->CompanyName->Text(), keyword);
    companyButton->Object().SetActive(isVisible);
    companyButton->Underline->SetActive(true);
    if (isVisible) lastRowUnderline = companyButton->Underline.Get();
  }
  if (lastRowUnderline) lastRowUnderline->SetActive(false);
}

}  // namespace plom
