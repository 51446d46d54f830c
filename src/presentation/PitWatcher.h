// On the object above all bands on the ground: where the scene's pit is open, they have a gap.
#pragma once

#include <unordered_map>

#include "ISceneDisplay.h"
#include "PitCut.h"
#include "PitViewConfiguration.h"
#include "ProjectionRenderer.h"

namespace plom {

class PitWatcher : public Component {
 public:
  // For a band that is being built, and is watched from then on; none when the pit lies elsewhere.
  std::optional<PitOpening> OpeningUnder(ProjectionRenderer& band);
  void Forget(ProjectionRenderer& band) { _bands.erase(&band); }
  bool IsOverPit(const Vector3& worldPoint) const;

  // Bands near the pit are built anew whenever it opens, moves or closes.
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  struct Band {
    Bounds Extent;  // in this object's space
    bool IsCut;
  };
  bool MeetsPit(const Bounds& extent, const Vector3& pit) const;  // both in this object's space

  std::unordered_map<ProjectionRenderer*, Band> _bands;  // as they were built: to ask thousands of them takes long
  Ref<const ScenePit> _pit;
  Ref<const ISceneDisplay> _display;
  PitViewConfiguration _cut;  // the pit that bands make room for
};

}  // namespace plom
