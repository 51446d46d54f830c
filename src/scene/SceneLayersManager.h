// Stores which layers the user has switched on, separately for each team. These choices stay when the company adds or
// removes layers.
#pragma once

#include <list>

#include "Company.h"
#include "Component.h"
#include "ISceneLayersManager.h"

namespace plom {

class SceneLayersManager : public Component, public ISceneLayersManager {
 public:
  const SceneLayersOptions& GetSceneLayersOptions() override { return ActiveTeamLayerChoice().Options; }
  void ResetLayerChoices() { _teamLayerChoices.clear(); }  // after this, the company's defaults apply
  bool AreAllLayersOff() const;                            // false if the team has no layers
  std::string GetLayerNameById(const Guid& id) const override;
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) override;
  void SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug, std::vector<Guid> sceneLayers,
                            std::vector<Guid> activeSceneLayers, LayersGroup group) override;

 private:
  struct TeamLayerChoice {
    SceneLayersOptions Options;
    CompanyPtr Company;  // as it was when Options was last updated
  };
  TeamLayerChoice& ActiveTeamLayerChoice() const;  // updates the choice first if the company's layers have changed
  void RaiseLayersChanged(LayersGroup group, const std::vector<Guid>& previousActiveLayers);

  mutable std::list<TeamLayerChoice> _teamLayerChoices;
};

}  // namespace plom
