// Search field of the company menu. Only companies whose company or team name contains the user's text stay visible.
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
