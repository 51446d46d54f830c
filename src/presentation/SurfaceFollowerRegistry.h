// On the root that heights are measured from: all that follows the surface there, with their places side by side. When
// the surface changes under thousands, only those near the user are looked at in that frame.
#pragma once

#include <vector>

#include "OnSurface.h"

namespace plom {

class SurfaceFollowerRegistry : public Component {
 public:
  std::size_t Add(SurfaceFollower& follower, Event<>& surfaceChanged);  // its number, until it leaves
  void Remove(std::size_t number);
  void CachePosition(std::size_t number);  // from now on it need not be asked for it

  void OnEveryFrame() override;

 private:
  struct Entry {
    Ref<SurfaceFollower> Follower;  // none where one has left
    Bounds Extent;                  // in the root's space
    bool IsPlaced = false;
    bool IsBehind = false;
  };
  void SurfaceHasChanged();
  std::size_t BringUp(std::size_t number);  // yields what it has cost, in vertices
  void BringUpOthers(std::size_t cost);     // as many as the frame has time for, which has had that cost already

  std::vector<Entry> _entries;
  std::vector<std::size_t> _free;
  std::size_t _next = 0;  // where the next frame goes on, round and round
  const Event<>* _surfaceChanged = nullptr;
};

}  // namespace plom
