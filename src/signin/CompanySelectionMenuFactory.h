// Creates the company menu. For many companies, it has a search field.
#pragma once

#include "CompanySelectionMenuController.h"

namespace plom {

class CompanySelectionMenuFactory {
 public:
  static constexpr std::size_t COMPANIES_LIMIT = 5;  // from this number on, the menu has a search field

  // Creates the menu below the scene's root. Throws std::runtime_error if the device has no companies.
  static Ref<CompanySelectionMenuController> CreateMenu(bool allowsToAddCompany, bool isClosable,
                                                        const Ref<CompanyLogoProvider>& companyLogoProvider);
};

void BuildFewCompaniesMenu(SceneObject& root);
void BuildManyCompaniesMenu(SceneObject& root);

}  // namespace plom
