// Loads the templates for new objects, and caches them for each company and team.
#pragma once

#include <set>

#include "Company.h"
#include "Component.h"
#include "DataCollectionApiClient.h"

namespace plom {

class TemplatesCacheProvider : public Component {
 public:
  using Templates = std::vector<TemplatePtr>;  // in the server's order; changes to a template also change the cache

  bool IsTemplatesLoaded(const CompanyViewModel& company) const;
  bool IsTemplatesLoaded(const std::string& companySlug, const std::string& teamSlug) const;
  // Returns false and logs an error if the templates are not loaded.
  bool IsCompanyHasTemplates(const CompanyViewModel& company) const;
  bool IsCompanyHasTemplates(const std::string& companySlug, const std::string& teamSlug) const;

  // Loads the templates if they are not cached. A second call waits for the first one's request. Returns no templates
  // if one of the slugs is empty.
  RoutineOf<Templates> GetTemplatesForCompany(const CompanyViewModel& company) const;
  RoutineOf<Templates> GetTemplatesForCompany(std::string companySlug, std::string teamSlug) const;

  // Loads the templates from the server again, even if they are cached.
  RoutineOf<Templates> ReloadTemplates(const CompanyViewModel& company) const;

  void OnCreated() override;

 private:
  struct Cache;  // shared with the routines that are loading templates
  static RoutineOf<Templates> Load(std::shared_ptr<Cache> cache, std::string companySlug, std::string teamSlug,
                                   bool isReload = false);

  std::shared_ptr<Cache> _cache;
};

}  // namespace plom
