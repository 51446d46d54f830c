// Sits on the parent of all marks on the ground. Cuts a gap into the marks where the user has opened a pit.
#pragma once

#include <unordered_map>

#include "ISceneDisplay.h"
#include "PitCut.h"
#include "PitViewConfiguration.h"
#include "ProjectionRenderer.h"

namespace plom {

class PitWatcher : public Component {
 public:
  // Returns the pit below the mark, or nullopt. Must be called when a mark is built: from then on, the mark is rebuilt
  // whenever the pit below it changes.
  std::optional<PitOpening> FindPitBelow(ProjectionRenderer& mark);
  void Remove(ProjectionRenderer& mark) { _watchedMarks.erase(&mark); }
  bool IsPointOverPit(const Vector3& worldPoint) const;

  void OnFirstFrame() override;
  void OnEveryFrame() override;  // rebuilds the marks at the pit when it opens, moves or closes

 private:
  struct WatchedMark {
    Bounds MarkBounds;  // in this object's space
    bool IsCut;
  };
  bool OverlapsPit(const Bounds& markBounds, const Vector3& pitPosition) const;  // both in this object's space

  // All marks that have been built. Their bounds are cached, as there may be thousands of marks.
  std::unordered_map<ProjectionRenderer*, WatchedMark> _watchedMarks;
  Ref<const ScenePit> _scenePit;
  Ref<const ISceneDisplay> _sceneDisplay;
  PitViewConfiguration _pitCutIntoMarks;
};

}  // namespace plom
