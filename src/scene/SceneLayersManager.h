// Keeps the user's choice of layers for the active company and team, also when the office gives or takes some.
#pragma once

#include "Company.h"
#include "Component.h"
#include "ISceneLayersManager.h"

namespace plom {

class SceneLayersManager : public Component, public ISceneLayersManager {
 public:
  const SceneLayersOptions& GetSceneLayersOptions() override { return Choice(); }
  void ForgetChoice() { _cachedSceneLayersOptions.reset(); }  // the next load begins with the company's
  bool AreAllLayersOff() const;                               // though the team has some
  std::string GetLayerNameById(const Guid& id) const override;
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeSceneLayers) override;
  void SetSceneLayerOptions(const Guid& companyId, const std::string& teamSlug, std::vector<Guid> sceneLayers,
                            std::vector<Guid> activeSceneLayers, LayersGroup group) override;

 private:
  const SceneLayersOptions& Choice() const;  // in line with the team's layers as they were last read
  void Announce(LayersGroup group, const std::vector<Guid>& before);

  mutable std::optional<SceneLayersOptions> _cachedSceneLayersOptions;
  mutable CompanyPtr _company;  // that it is in line with
};

}  // namespace plom
