#include "SceneLayersManager.h"

#include "ExecutionContext.h"
#include "Text.h"

namespace plom {
namespace {

// The 3D maps of some companies have their own layers, with these names. The first ActiveLayerCount of them are on by
// default.
struct MapLayers {
  std::string_view CompanySlug;
  LayersGroup Group;
  std::vector<std::string_view> LayerNames;
  std::size_t ActiveLayerCount;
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

std::vector<Guid> ExcludeLayers(const std::vector<Guid>& layers, const std::vector<Guid>& excludedLayers) {
  std::vector<Guid> remainingLayers;
  for (const Guid& layer : layers)
    if (std::find(excludedLayers.begin(), excludedLayers.end(), layer) == excludedLayers.end() &&
        std::find(remainingLayers.begin(), remainingLayers.end(), layer) == remainingLayers.end())
      remainingLayers.push_back(layer);
  return remainingLayers;
}

SceneLayersOptions DefaultLayerOptionsOf(const CompanyViewModel& company) {
  std::vector<Guid> offeredLayers, activeLayers;
  for (const SceneLayerViewModel& layer : company.Layers) {
    offeredLayers.push_back(layer.Id);
    if (!layer.DisabledByDefault) activeLayers.push_back(layer.Id);
  }
  SceneLayersOptions options(company.Id, company.TeamSlug);
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D})
    options.SetGroup(group, offeredLayers, activeLayers);

  for (const MapLayers& map : MapsWithOwnLayers()) {
    if (!EqualsIgnoreCase(map.CompanySlug, company.Slug)) continue;
    std::vector<Guid> foundLayers;
    for (const std::string_view layerName : map.LayerNames) {
      const auto layer = std::find_if(
          company.Layers.begin(), company.Layers.end(),
          [&](const SceneLayerViewModel& candidate) { return EqualsIgnoreCase(candidate.Name, layerName); });
      if (layer != company.Layers.end()) foundLayers.push_back(layer->Id);
    }
    const auto activeCount = static_cast<std::ptrdiff_t>(std::min(foundLayers.size(), map.ActiveLayerCount));
    options.SetGroup(map.Group, foundLayers, {foundLayers.begin(), foundLayers.begin() + activeCount});
  }
  return options;
}

bool HasLayer(const CompanyViewModel& company, const Guid& id) {
  return std::ranges::find(company.Layers, id, &SceneLayerViewModel::Id) != company.Layers.end();
}

// Updates the team's choice of layers after the company's layers have changed. Adds new layers in their default state,
// and removes layers that the company no longer has.
void ApplyLayerChanges(SceneLayersOptions& options, const CompanyViewModel& previousCompany,
                       const CompanyViewModel& currentCompany) {
  const SceneLayersOptions defaultOptions = DefaultLayerOptionsOf(currentCompany);
  const auto updateLayers = [&](std::vector<Guid> layers, const std::vector<Guid>& defaultLayers) {
    std::erase_if(layers, [&](const Guid& id) { return !HasLayer(currentCompany, id); });
    std::ranges::copy_if(defaultLayers, std::back_inserter(layers),
                         [&](const Guid& id) { return !HasLayer(previousCompany, id); });
    return layers;
  };
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D})
    options.SetGroup(group, updateLayers(options.SceneLayers(group), defaultOptions.SceneLayers(group)),
                     updateLayers(options.ActiveSceneLayers(group), defaultOptions.ActiveSceneLayers(group)));
}

}  // namespace

SceneLayersManager::TeamLayerChoice& SceneLayersManager::ActiveTeamLayerChoice() const {
  const ExecutionContext& context = ExecutionContext::Instance();
  const CompanyPtr company = context.ActiveCompany();
  const auto existingChoice = std::ranges::find_if(_teamLayerChoices, [&](const TeamLayerChoice& choice) {
    return choice.Options.IsForTeam(context.ActiveCompanyId(), context.ActiveCompanyTeamSlug());
  });
  if (existingChoice == _teamLayerChoices.end())
    return _teamLayerChoices.emplace_back(TeamLayerChoice{DefaultLayerOptionsOf(*company), company});
  if (company != existingChoice->Company)
    ApplyLayerChanges(existingChoice->Options, *existingChoice->Company, *company);
  existingChoice->Company = company;
  return *existingChoice;
}

bool SceneLayersManager::AreAllLayersOff() const {
  const TeamLayerChoice& choice = ActiveTeamLayerChoice();
  return choice.Options.ActiveSceneLayers(LayersGroup::All).empty() && !choice.Company->Layers.empty();
}

std::string SceneLayersManager::GetLayerNameById(const Guid& id) const {
  for (const SceneLayerViewModel& layer : ExecutionContext::Instance().ActiveCompany()->Layers)
    if (layer.Id == id) return layer.Name;
  return {};
}

void SceneLayersManager::SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) {
  SceneLayersOptions& options = ActiveTeamLayerChoice().Options;
  const std::vector<Guid> previousActiveLayers = options.ActiveSceneLayers(group);
  options.SetGroup(group, options.SceneLayers(group), std::move(activeSceneLayers));
  RaiseLayersChanged(group, previousActiveLayers);
}

void SceneLayersManager::SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug,
                                              std::vector<Guid> sceneLayers, std::vector<Guid> activeSceneLayers,
                                              LayersGroup group) {
  SceneLayersOptions& options = ActiveTeamLayerChoice().Options;
  const std::vector<Guid> previousActiveLayers = options.ActiveSceneLayers(group);
  options = SceneLayersOptions(companyId, teamSlug);
  options.SetGroup(group, std::move(sceneLayers), std::move(activeSceneLayers));
  RaiseLayersChanged(group, previousActiveLayers);
}

void SceneLayersManager::RaiseLayersChanged(LayersGroup group, const std::vector<Guid>& previousActiveLayers) {
  const SceneLayersOptions options = ActiveTeamLayerChoice().Options;  // a copy, because listeners may change them
  const std::vector<Guid>& activeLayers = options.ActiveSceneLayers(group);
  OnActiveSceneLayersChanged.Invoke(group, options, ExcludeLayers(activeLayers, previousActiveLayers),
                                    ExcludeLayers(previousActiveLayers, activeLayers));
}

}  // namespace plom
