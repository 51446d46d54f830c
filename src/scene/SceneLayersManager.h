// Keeps the user's choice of layers for each team, also when the office gives or takes some, and while he looks at
// another team's records.
#pragma once

#include <list>

#include "Company.h"
#include "Component.h"
#include "ISceneLayersManager.h"

namespace plom {

class SceneLayersManager : public Component, public ISceneLayersManager {
 public:
  const SceneLayersOptions& GetSceneLayersOptions() override { return Choice().Options; }
  void ResetLayerChoices() { _choices.clear(); }  // the next load begins with the company's
  bool AreAllLayersOff() const;                   // though the team has some
  std::string GetLayerNameById(const Guid& id) const override;
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) override;
  void SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug, std::vector<Guid> sceneLayers,
                            std::vector<Guid> activeSceneLayers, LayersGroup group) override;

 private:
  struct TeamsChoice {
    SceneLayersOptions Options;
    CompanyPtr Company;  // that they are in line with
  };
  TeamsChoice& Choice() const;  // of the active team, in line with its layers as they were last read
  void Announce(LayersGroup group, const std::vector<Guid>& before);

  mutable std::list<TeamsChoice> _choices;
};

}  // namespace plom
