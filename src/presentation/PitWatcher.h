// On the object above all bands on the ground: where the scene's pit is open, they have a gap.
#pragma once

#include "ISceneDisplay.h"
#include "PitCut.h"
#include "PitViewConfiguration.h"
#include "ProjectionRenderer.h"

namespace plom {

class PitWatcher : public Component {
 public:
  // For a band that is being built; none when the pit lies elsewhere.
  std::optional<PitOpening> OpeningUnder(const ProjectionRenderer& band) const;
  bool IsOverPit(const Vector3& worldPoint) const;

  // Bands near the pit are built anew whenever it opens, moves or closes.
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<const ScenePit> _pit;
  Ref<const ISceneDisplay> _display;
  PitViewConfiguration _cut;  // the pit that bands make room for
};

}  // namespace plom
