// The templates for new placemarks of each company and team, asked for once in a run, and again after a refusal.
#pragma once

#include <set>

#include "Company.h"
#include "Component.h"
#include "DataCollectionApiClient.h"

namespace plom {

class TemplatesCacheProvider : public Component {
 public:
  using Templates = std::vector<TemplatePtr>;  // in the service's order; only to be read

  bool IsTemplatesLoaded(const CompanyViewModel& company) const;
  bool IsTemplatesLoaded(const std::string& companySlug, const std::string& teamSlug) const;
  // False, with a line in the log, for those that are not loaded.
  bool IsCompanyHasTemplates(const CompanyViewModel& company) const;
  bool IsCompanyHasTemplates(const std::string& companySlug, const std::string& teamSlug) const;

  // One request at a time for a team; one that failed is made again by whoever asks next. None without a slug.
  RoutineOf<Templates> GetTemplatesForCompany(const CompanyViewModel& company) const;
  RoutineOf<Templates> GetTemplatesForCompany(std::string companySlug, std::string teamSlug) const;

  // As the office has them now.
  RoutineOf<Templates> ReloadTemplates(const CompanyViewModel& company) const;

  void OnCreated() override;

 private:
  struct Cache;  // shared with the loads under way
  static RoutineOf<Templates> Load(std::shared_ptr<Cache> cache, std::string companySlug, std::string teamSlug,
                                   bool isAnew = false);

  std::shared_ptr<Cache> _cache;
};

}  // namespace plom
