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

// Copies the values of the last object, so that the next object starts with these values even after a reload. Ignores
// attributes that no longer exist.
void CopyLastObjectValues(const PlacemarkCreationTemplateViewModel& lastTemplate,
                          PlacemarkCreationTemplateViewModel& reloadedTemplate) {
  reloadedTemplate.HasValuesOfLastObject = true;
  for (auto& [key, value] : reloadedTemplate.Template->DynamicProperties)
    if (const auto* lastValue = FindByKey(lastTemplate.Template->DynamicProperties, key)) value = *lastValue;
  for (KeyValue& description : reloadedTemplate.Template->DescriptionData) {
    const auto lastValue = std::ranges::find(lastTemplate.Template->DescriptionData, description.Key, &KeyValue::Key);
    if (lastValue != lastTemplate.Template->DescriptionData.end()) description.Value = lastValue->Value;
  }
}

}  // namespace

struct TemplatesCacheProvider::Cache {
  const LogPtr Log = LogManager::GetLogger<TemplatesCacheProvider>();
  const DataCollectionApiClient ApiClient{AppSettings::Instance().BackendServerUrl, SessionProperties()};
  std::map<std::string, Templates> LoadedTemplates;
  std::set<std::string> LoadingKeys;

  // Marks the templates with this key as being loaded. The destructor removes the mark, even if the loading routine is
  // stopped.
  class LoadingMark {
   public:
    LoadingMark(std::shared_ptr<Cache> cache, std::string key) : _cache(std::move(cache)), _key(std::move(key)) {
      _cache->LoadingKeys.insert(_key);
    }
    ~LoadingMark() { _cache->LoadingKeys.erase(_key); }
    LoadingMark(const LoadingMark&) = delete;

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
  return _cache->LoadedTemplates.contains(CreateCacheKey(companySlug, teamSlug));
}

bool TemplatesCacheProvider::IsCompanyHasTemplates(const CompanyViewModel& company) const {
  return IsCompanyHasTemplates(company.Slug, company.TeamSlug);
}
bool TemplatesCacheProvider::IsCompanyHasTemplates(const std::string& companySlug, const std::string& teamSlug) const {
  const auto cachedTemplates = _cache->LoadedTemplates.find(CreateCacheKey(companySlug, teamSlug));
  if (cachedTemplates != _cache->LoadedTemplates.end()) return !cachedTemplates->second.empty();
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
                                                                          bool isReload) {
  if (companySlug.empty() || teamSlug.empty()) {
    cache->Log->LogError("Company or team slug is null or empty");
    co_yield Templates();
    co_return;
  }
  const std::string cacheKey = CreateCacheKey(companySlug, teamSlug);
  while (cache->LoadingKeys.contains(cacheKey)) co_yield NextFrame{};
  if (isReload || !cache->LoadedTemplates.contains(cacheKey)) {
    const Cache::LoadingMark loadingMark(cache, cacheKey);
    const auto loadingTask = AsTask(cache->ApiClient.GetTemplates(companySlug, teamSlug));
    co_yield loadingTask.Run();
    Templates loadedTemplates = loadingTask.Result();
    // Discards templates without a record, because no object can be created from them.
    std::erase_if(loadedTemplates, [](const TemplatePtr& loadedTemplate) { return !loadedTemplate->Template; });
    for (const TemplatePtr& cachedTemplate : cache->LoadedTemplates[cacheKey])
      for (const TemplatePtr& loadedTemplate : loadedTemplates)
        if (cachedTemplate->HasValuesOfLastObject && AreEquals(*cachedTemplate, *loadedTemplate))
          CopyLastObjectValues(*cachedTemplate, *loadedTemplate);
    cache->LoadedTemplates[cacheKey] = std::move(loadedTemplates);
  }
  const Templates templates = cache->LoadedTemplates[cacheKey];
  co_yield templates;
}

}  // namespace plom
