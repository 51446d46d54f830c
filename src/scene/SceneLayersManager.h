// Keeps the user's choice of layers for the active company and team.
#pragma once

#include "Company.h"
#include "Component.h"
#include "ISceneLayersManager.h"

namespace plom {

class SceneLayersManager : public Component, public ISceneLayersManager {
 public:
  const SceneLayersOptions& GetSceneLayersOptions() override;
  std::string GetLayerNameById(const Guid& id) const override;
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) override;
  void SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug, std::vector<Guid> sceneLayers,
                            std::vector<Guid> activeSceneLayers, LayersGroup group) override;

 private:
  void Announce(LayersGroup group, const std::vector<Guid>& before);
  std::optional<SceneLayersOptions> _cachedSceneLayersOptions;
};

}  // namespace plom
