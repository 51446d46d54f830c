#include "SceneLayersManager.h"

#include "ExecutionContext.h"
#include "Text.h"

namespace plom {
namespace {

// The 3D maps of some companies have their own layers, with these names. The first ActiveCount of them are on by
// default.
struct MapLayers {
  std::string_view CompanySlug;
  LayersGroup Group;
  std::vector<std::string_view> Names;
  std::size_t ActiveCount;
};

const std::vector<MapLayers>& MapsWithOwnLayers() {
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

std::vector<Guid> Difference(const std::vector<Guid>& layers, const std::vector<Guid>& others) {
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

  for (const MapLayers& map : MapsWithOwnLayers()) {
    if (!EqualsIgnoreCase(map.CompanySlug, company.Slug)) continue;
    std::vector<Guid> foundLayers;
    for (const std::string_view name : map.Names) {
      const auto layer =
          std::find_if(company.Layers.begin(), company.Layers.end(),
                       [&](const SceneLayerViewModel& candidate) { return EqualsIgnoreCase(candidate.Name, name); });
      if (layer != company.Layers.end()) foundLayers.push_back(layer->Id);
    }
    const auto activeCount = static_cast<std::ptrdiff_t>(std::min(foundLayers.size(), map.ActiveCount));
    options.SetGroup(map.Group, foundLayers, {foundLayers.begin(), foundLayers.begin() + activeCount});
  }
  return options;
}

bool HasLayer(const CompanyViewModel& company, const Guid& id) {
  return std::ranges::find(company.Layers, id, &SceneLayerViewModel::Id) != company.Layers.end();
}

// Adds the company's new layers in their default state, and removes those that it no longer has.
void UpdateToCompany(SceneLayersOptions& choice, const CompanyViewModel& before, const CompanyViewModel& now) {
  const SceneLayersOptions defaults = DefaultsOf(now);
  const auto updateLayers = [&](std::vector<Guid> layers, const std::vector<Guid>& offered) {
    std::erase_if(layers, [&](const Guid& id) { return !HasLayer(now, id); });
    std::ranges::copy_if(offered, std::back_inserter(layers), [&](const Guid& id) { return !HasLayer(before, id); });
    return layers;
  };
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D})
    choice.SetGroup(group, updateLayers(choice.SceneLayers(group), defaults.SceneLayers(group)),
                    updateLayers(choice.ActiveSceneLayers(group), defaults.ActiveSceneLayers(group)));
}

}  // namespace

SceneLayersManager::TeamChoice& SceneLayersManager::ActiveTeamChoice() const {
  const ExecutionContext& session = ExecutionContext::Instance();
  const CompanyPtr company = session.ActiveCompany();
  const auto existingChoice = std::ranges::find_if(_teamChoices, [&](const TeamChoice& choice) {
    return choice.Options.IsForTeam(session.ActiveCompanyId(), session.ActiveCompanyTeamSlug());
  });
  if (existingChoice == _teamChoices.end()) return _teamChoices.emplace_back(TeamChoice{DefaultsOf(*company), company});
  if (company != existingChoice->Company) UpdateToCompany(existingChoice->Options, *existingChoice->Company, *company);
  existingChoice->Company = company;
  return *existingChoice;
}

bool SceneLayersManager::AreAllLayersOff() const {
  const TeamChoice& choice = ActiveTeamChoice();
  return choice.Options.ActiveSceneLayers(LayersGroup::All).empty() && !choice.Company->Layers.empty();
}

std::string SceneLayersManager::GetLayerNameById(const Guid& id) const {
  for (const SceneLayerViewModel& layer : ExecutionContext::Instance().ActiveCompany()->Layers)
    if (layer.Id == id) return layer.Name;
  return {};
}

void SceneLayersManager::SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) {
  SceneLayersOptions& options = ActiveTeamChoice().Options;
  const std::vector<Guid> before = options.ActiveSceneLayers(group);
  options.SetGroup(group, options.SceneLayers(group), std::move(activeSceneLayers));
  RaiseLayersChanged(group, before);
}

void SceneLayersManager::SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug,
                                              std::vector<Guid> sceneLayers, std::vector<Guid> activeSceneLayers,
                                              LayersGroup group) {
  SceneLayersOptions& options = ActiveTeamChoice().Options;
  const std::vector<Guid> before = options.ActiveSceneLayers(group);
  options = SceneLayersOptions(companyId, teamSlug);
  options.SetGroup(group, std::move(sceneLayers), std::move(activeSceneLayers));
  RaiseLayersChanged(group, before);
}

void SceneLayersManager::RaiseLayersChanged(LayersGroup group, const std::vector<Guid>& before) {
  const SceneLayersOptions options = ActiveTeamChoice().Options;  // a copy, because listeners may change them
  const std::vector<Guid>& now = options.ActiveSceneLayers(group);
  OnActiveSceneLayersChanged.Invoke(group, options, Difference(now, before), Difference(before, now));
}

}  // namespace plom
