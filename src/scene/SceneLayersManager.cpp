#include "SceneLayersManager.h"

#include "ExecutionContext.h"
#include "Text.h"

namespace plom {
namespace {

// Companies whose 3D maps offer a choice of their own: the layers by name, and how many of them show at first.
struct MapLayers {
  std::string_view CompanySlug;
  LayersGroup Group;
  std::vector<std::string_view> Names;
  std::size_t ShownCount;
};

const std::vector<MapLayers>& SpecialMaps() {
  static const std::vector<MapLayers> maps{
      {"talvenworks-com", LayersGroup::Cube3D, {"Water", "Sanitary sewer ", "Electric", "Area"}, 3},
      {"talvenworks-com", LayersGroup::Map3D, {"Water", "Sanitary sewer ", "Electric", "Area"}, 2},
      {"dunhaven",
       LayersGroup::Cube3D,
       {"Filtered pads", "Wellbores", "Fracs", "Wellbores with attachments", "Microseismic 1", "Microseismic 2",
        "Microseismic 3", "Rock formations 1", "Pads"},
       5},
      {"dunhaven", LayersGroup::Map3D, {"Filtered pads", "Markers", "Pads"}, 2}};
  return maps;
}

std::vector<Guid> Without(const std::vector<Guid>& layers, const std::vector<Guid>& others) {
  std::vector<Guid> rest;
  for (const Guid& layer : layers)
    if (std::find(others.begin(), others.end(), layer) == others.end() &&
        std::find(rest.begin(), rest.end(), layer) == rest.end())
      rest.push_back(layer);
  return rest;
}

SceneLayersOptions DefaultsOf(const CompanyViewModel& company) {
  std::vector<Guid> offered, active;
  for (const SceneLayerViewModel& layer : company.Layers) {
    offered.push_back(layer.Id);
    if (!layer.DisabledByDefault) active.push_back(layer.Id);
  }
  SceneLayersOptions options(company.Id, company.TeamSlug);
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D})
    options.SetGroup(group, offered, active);

  for (const MapLayers& map : SpecialMaps()) {
    if (!EqualsIgnoreCase(map.CompanySlug, company.Slug)) continue;
    std::vector<Guid> found;
    for (const std::string_view name : map.Names) {
      const auto layer =
          std::find_if(company.Layers.begin(), company.Layers.end(),
                       [&](const SceneLayerViewModel& candidate) { return EqualsIgnoreCase(candidate.Name, name); });
      if (layer != company.Layers.end()) found.push_back(layer->Id);
    }
    const auto shown = static_cast<std::ptrdiff_t>(std::min(found.size(), map.ShownCount));
    options.SetGroup(map.Group, found, {found.begin(), found.begin() + shown});
  }
  return options;
}

bool HasLayer(const CompanyViewModel& company, const Guid& id) {
  return std::ranges::find(company.Layers, id, &SceneLayerViewModel::Id) != company.Layers.end();
}

// What is new begins as the company has it, what it has lost goes.
void Follow(SceneLayersOptions& choice, const CompanyViewModel& before, const CompanyViewModel& now) {
  const SceneLayersOptions defaults = DefaultsOf(now);
  const auto follow = [&](std::vector<Guid> layers, const std::vector<Guid>& offered) {
    std::erase_if(layers, [&](const Guid& id) { return !HasLayer(now, id); });
    std::ranges::copy_if(offered, std::back_inserter(layers), [&](const Guid& id) { return !HasLayer(before, id); });
    return layers;
  };
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D})
    choice.SetGroup(group, follow(choice.SceneLayers(group), defaults.SceneLayers(group)),
                    follow(choice.ActiveSceneLayers(group), defaults.ActiveSceneLayers(group)));
}

}  // namespace

SceneLayersManager::TeamsChoice& SceneLayersManager::Choice() const {
  const ExecutionContext& session = ExecutionContext::Instance();
  const CompanyPtr company = session.ActiveCompany();
  const auto known = std::ranges::find_if(_choices, [&](const TeamsChoice& choice) {
    return choice.Options.IsForTeam(session.ActiveCompanyId(), session.ActiveCompanyTeamSlug());
  });
  if (known == _choices.end()) return _choices.emplace_back(TeamsChoice{DefaultsOf(*company), company});
  if (company != known->Company) Follow(known->Options, *known->Company, *company);
  known->Company = company;
  return *known;
}

bool SceneLayersManager::AreAllLayersOff() const {
  const TeamsChoice& choice = Choice();
  return choice.Options.ActiveSceneLayers(LayersGroup::All).empty() && !choice.Company->Layers.empty();
}

std::string SceneLayersManager::GetLayerNameById(const Guid& id) const {
  for (const SceneLayerViewModel& layer : ExecutionContext::Instance().ActiveCompany()->Layers)
    if (layer.Id == id) return layer.Name;
  return {};
}

void SceneLayersManager::SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) {
  SceneLayersOptions& options = Choice().Options;
  const std::vector<Guid> before = options.ActiveSceneLayers(group);
  options.SetGroup(group, options.SceneLayers(group), std::move(activeSceneLayers));
  Announce(group, before);
}

void SceneLayersManager::SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug,
                                              std::vector<Guid> sceneLayers, std::vector<Guid> activeSceneLayers,
                                              LayersGroup group) {
  SceneLayersOptions& options = Choice().Options;
  const std::vector<Guid> before = options.ActiveSceneLayers(group);
  options = SceneLayersOptions(companyId, teamSlug);
  options.SetGroup(group, std::move(sceneLayers), std::move(activeSceneLayers));
  Announce(group, before);
}

void SceneLayersManager::Announce(LayersGroup group, const std::vector<Guid>& before) {
  const SceneLayersOptions options = Choice().Options;  // listeners may change them
  const std::vector<Guid>& now = options.ActiveSceneLayers(group);
  OnActiveSceneLayersChanged.Invoke(group, options, Without(now, before), Without(before, now));
}

}  // namespace plom
