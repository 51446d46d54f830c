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
  void Remove(ProjectionRenderer& mark) { _builtMarks.erase(&mark); }
  bool IsOverPit(const Vector3& worldPoint) const;

  void OnFirstFrame() override;
  void OnEveryFrame() override;  // rebuilds the marks at the pit when it opens, moves or closes

 private:
  struct BuiltMark {
    Bounds Extent;  // in this object's space
    bool IsCut;
  };
  bool MeetsPit(const Bounds& extent, const Vector3& pit) const;  // both in this object's space

  std::unordered_map<ProjectionRenderer*, BuiltMark> _builtMarks;  // with cached bounds, as there may be thousands
  Ref<const ScenePit> _scenePit;
  Ref<const ISceneDisplay> _sceneDisplay;
  PitViewConfiguration _cutPit;  // the pit for which the marks are cut
};

}  // namespace plom
