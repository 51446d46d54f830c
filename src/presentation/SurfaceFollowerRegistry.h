// Sits on the root object from which heights are measured. Lists all components that follow the surface there, with
// their bounds. When the surface changes, those near the user are updated at once, and the others within some frames if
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
    bool IsOutdated = false;
  };
  void OnSurfaceChanged();
  std::size_t UpdateFollower(std::size_t index);  // returns the cost in vertices
  void UpdateOutdated(std::size_t cost);          // updates followers until the cost in this frame reaches its limit

  std::vector<FollowerEntry> _followerEntries;
  std::vector<std::size_t> _freeIndices;
  std::size_t _lastVisitedIndex = 0;  // the next frame continues after this entry
  const Event<>* _surfaceChangedEvent = nullptr;
};

}  // namespace plom
