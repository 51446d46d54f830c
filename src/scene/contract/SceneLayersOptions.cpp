#include "ISceneLayersManager.h"
#include "Text.h"
#include "ThrowIfEmpty.h"

namespace plom {

SceneLayersOptions::SceneLayersOptions(const Guid& companyId, std::string teamSlug)
    : _companyId(companyId), _teamSlug(std::move(teamSlug)) {
  ThrowIfEmpty(_teamSlug, "teamSlug");
  for (const LayersGroup group : {LayersGroup::All, LayersGroup::Map3D, LayersGroup::Cube3D}) _layersByGroup[group];
}

bool SceneLayersOptions::IsForTeam(const Guid& companyId, std::string_view teamSlug) const {
  return companyId == _companyId && EqualsIgnoreCase(teamSlug, _teamSlug);
}

void SceneLayersOptions::SetGroup(LayersGroup group, std::vector<Guid> layers, std::vector<Guid> activeLayers) {
  _layersByGroup[group] = {std::move(layers), std::move(activeLayers)};
}

}  // namespace plom
