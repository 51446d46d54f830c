#include "TemplatesCacheProvider.h"

#include "AppSettings.h"
#include "ExecutionContext.h"
#include "LogManager.h"
#include "RecentTemplatesStorage.h"

namespace plom {
namespace {

std::string CreateCacheKey(const std::string& companySlug, const std::string& teamSlug) {
  return companySlug + "_" + teamSlug;
}

// The next one of its kind still begins as the user's last one, in whatever the office asks for by now.
void TakeLastValues(const PlacemarkCreationTemplateViewModel& used, PlacemarkCreationTemplateViewModel& current) {
  current.IsFilledIn = true;
  for (auto& [key, value] : current.Template->DynamicProperties)
    if (const auto* last = FindIn(used.Template->DynamicProperties, key)) value = *last;
  for (KeyValue& shown : current.Template->DescriptionData) {
    const auto last = std::ranges::find(used.Template->DescriptionData, shown.Key, &KeyValue::Key);
    if (last != used.Template->DescriptionData.end()) shown.Value = last->Value;
  }
}

}  // namespace

struct TemplatesCacheProvider::Cache {
  const LogPtr Log = LogManager::GetLogger<TemplatesCacheProvider>();
  const DataCollectionApiClient Client{AppSettings::Instance().BackendServerUrl, SessionProperties()};
  std::map<std::string, Templates> Loaded;
  std::set<std::string> Running;

  // Holds a key while it is being loaded, also when whoever loads it is stopped.
  class Mark {
   public:
    Mark(std::shared_ptr<Cache> cache, std::string key) : _cache(std::move(cache)), _key(std::move(key)) {
      _cache->Running.insert(_key);
    }
    ~Mark() { _cache->Running.erase(_key); }
    Mark(const Mark&) = delete;

   private:
    const std::shared_ptr<Cache> _cache;
    const std::string _key;
  };
};

void TemplatesCacheProvider::OnCreated() { _cache = std::make_shared<Cache>(); }

bool TemplatesCacheProvider::IsTemplatesLoaded(const CompanyViewModel& company) const {
  return IsTemplatesLoaded(company.Slug, company.TeamSlug);
}
bool TemplatesCacheProvider::IsTemplatesLoaded(const std::string& companySlug, const std::string& teamSlug) const {
  return _cache->Loaded.contains(CreateCacheKey(companySlug, teamSlug));
}

bool TemplatesCacheProvider::IsCompanyHasTemplates(const CompanyViewModel& company) const {
  return IsCompanyHasTemplates(company.Slug, company.TeamSlug);
}
bool TemplatesCacheProvider::IsCompanyHasTemplates(const std::string& companySlug, const std::string& teamSlug) const {
  const auto found = _cache->Loaded.find(CreateCacheKey(companySlug, teamSlug));
  if (found != _cache->Loaded.end()) return !found->second.empty();
  _cache->Log->LogErrorFormat("Cache for company {0} and team {1} isn`t loaded", companySlug, teamSlug);
  return false;
}

RoutineOf<TemplatesCacheProvider::Templates> TemplatesCacheProvider::GetTemplatesForCompany(
    const CompanyViewModel& company) const {
  return GetTemplatesForCompany(company.Slug, company.TeamSlug);
}
RoutineOf<TemplatesCacheProvider::Templates> TemplatesCacheProvider::GetTemplatesForCompany(
    std::string companySlug, std::string teamSlug) const {
  return Load(_cache, std::move(companySlug), std::move(teamSlug));
}

RoutineOf<TemplatesCacheProvider::Templates> TemplatesCacheProvider::ReloadTemplates(
    const CompanyViewModel& company) const {
  return Load(_cache, company.Slug, company.TeamSlug, true);
}

RoutineOf<TemplatesCacheProvider::Templates> TemplatesCacheProvider::Load(std::shared_ptr<Cache> cache,
                                                                          std::string companySlug, std::string teamSlug,
                                                                          bool isAnew) {
  if (companySlug.empty() || teamSlug.empty()) {
    cache->Log->LogError("Company or team slug is null or empty");
    co_yield Templates();
    co_return;
  }
  const std::string key = CreateCacheKey(companySlug, teamSlug);
  while (cache->Running.contains(key)) co_yield NextFrame{};
  if (isAnew || !cache->Loaded.contains(key)) {
    const Cache::Mark mark(cache, key);
    const auto loading = AsTask(cache->Client.GetTemplates(companySlug, teamSlug));
    co_yield loading.Run();
    Templates loaded = loading.Result();
    std::erase_if(loaded, [](const TemplatePtr& entry) { return !entry->Template; });  // there is nothing to start from
    for (const TemplatePtr& used : cache->Loaded[key])
      for (const TemplatePtr& entry : loaded)
        if (used->IsFilledIn && AreEquals(*used, *entry)) TakeLastValues(*used, *entry);
    cache->Loaded[key] = std::move(loaded);
  }
  const Templates templates = cache->Loaded[key];
  co_yield templates;
}

}  // namespace plom
