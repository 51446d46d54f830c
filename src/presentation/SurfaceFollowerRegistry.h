// Sits on the root object from which heights are measured. Lists the components that keep objects at their height above
// the surface. When the surface changes, those near the user are updated at once, and the others within some frames if
// there are many.
#pragma once

#include <vector>

#include "OnSurface.h"

namespace plom {

class SurfaceFollowerRegistry : public Component {
 public:
  // Returns the index of the follower, which is valid until Remove().
  std::size_t Add(SurfaceFollower& follower, Event<>& surfaceChanged);
  void Remove(std::size_t index);
  void CacheBounds(std::size_t index);  // stores the follower's bounds, which are slow to calculate

  void OnEveryFrame() override;

 private:
  struct FollowerEntry {
    Ref<SurfaceFollower> Follower;  // null if this entry is free
    Bounds FollowerBounds;          // in the root's space
    bool HasBounds = false;
    bool IsHeightOutdated = false;
  };
  void OnSurfaceChanged();
  std::size_t UpdateFollower(std::size_t index);  // returns the cost in vertices
  // Updates followers until the cost reaches its limit. updateCostInFrame is the cost of earlier updates in this frame.
  void UpdateOutdatedFollowers(std::size_t updateCostInFrame);

  std::vector<FollowerEntry> _followerEntries;
  std::vector<std::size_t> _freeIndices;
  std::size_t _lastVisitedIndex = 0;  // the next frame continues the updates after this entry
  const Event<>* _surfaceChangedEvent = nullptr;
};

}  // namespace plom
