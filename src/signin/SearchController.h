// Narrows the company menu down to the entries whose company or team name contains what the user types.
#pragma once

#include "CompanyButtonController.h"

namespace plom {

class SearchController : public Component {
 public:
  Ref<InputField> SearchInputField;
  Ref<Button> ClearButton;

  void Initialize(std::vector<Ref<CompanyButtonController>> companies);
  void OnCreated() override;

 private:
  void Filter(const std::string& keyword);

  std::vector<Ref<CompanyButtonController>> _companies;
};

}  // namespace plom
