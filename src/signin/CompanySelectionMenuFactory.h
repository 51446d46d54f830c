// Makes the company menu: a plain one for a few companies, one with a search box for many.
#pragma once

#include "CompanySelectionMenuController.h"

namespace plom {

class CompanySelectionMenuFactory {
 public:
  static constexpr std::size_t COMPANIES_LIMIT = 5;  // from here on they are many

  // Below the scene's root. std::runtime_error, and no menu, when the device has no companies.
  static Ref<CompanySelectionMenuController> CreateMenu(bool allowsToAddCompany, bool isClosable,
                                                        const Ref<CompanyLogoProvider>& companyLogoProvider);
};

void BuildFewCompaniesMenu(SceneObject& root);
void BuildManyCompaniesMenu(SceneObject& root);

}  // namespace plom
