// Stores which layers of the active company are switched on. Each team has its own choice, which is kept until the next
// sign-in.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "Describe.h"
#include "Event.h"
#include "Guid.h"

namespace plom {

enum class LayersGroup { All, Map3D, Cube3D };
PLOM_DESCRIBE_ENUM(LayersGroup, All, Map3D, Cube3D)

class SceneLayersOptions {
 public:
  // Throws std::invalid_argument if teamSlug is empty. At first, no group has layers.
  SceneLayersOptions(const Guid& companyId, std::string teamSlug);

  const Guid& CompanyId() const { return _companyId; }
  const std::string& TeamSlug() const { return _teamSlug; }
  bool IsForTeam(const Guid& companyId, std::string_view teamSlug) const;  // ignores the letter case of the slug

  const std::vector<Guid>& SceneLayers(LayersGroup group) const { return _layersByGroup.at(group).OfferedLayers; }
  const std::vector<Guid>& ActiveSceneLayers(LayersGroup group) const { return _layersByGroup.at(group).ActiveLayers; }
  void SetGroup(LayersGroup group, std::vector<Guid> layers, std::vector<Guid> activeLayers);

 private:
  struct Layers {
    std::vector<Guid> OfferedLayers;
    std::vector<Guid> ActiveLayers;
  };
  Guid _companyId;
  std::string _teamSlug;
  std::map<LayersGroup, Layers> _layersByGroup;
};

class ISceneLayersManager {
 public:
  using ActiveSceneLayersChanged = Event<LayersGroup, const SceneLayersOptions&, const std::vector<Guid>& /*added*/,
                                         const std::vector<Guid>& /*removed*/>;

  virtual ~ISceneLayersManager() = default;
  ActiveSceneLayersChanged OnActiveSceneLayersChanged;

  // Returns the available and the active layers of the active team.
  virtual const SceneLayersOptions& GetSceneLayersOptions() = 0;
  virtual std::string GetLayerNameById(const Guid& id) const = 0;  // empty if the id is unknown
  virtual void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) = 0;
  // Sets the available and the active layers of one group for the active team. Empties all its other groups.
  virtual void SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug, std::vector<Guid> sceneLayers,
                                    std::vector<Guid> activeSceneLayers, LayersGroup group) = 0;
};

}  // namespace plom
