/*
 * Updates the heights of objects after the surface has changed, spread over several frames.
 * OnSurfaceChanged marks the entries as outdated and updates those near the user at once.
 * UpdateOutdatedFollowers does the others in portions, and disables the component when it has
 * visited the whole list. Callers keep the index from Add, so entries do not move, and Remove
 * leaves a gap that a later Add fills.
 */
#include "SurfaceFollowerRegistry.h"

#include "Camera.h"
#include "HorizontalBounds.h"

namespace plom {
namespace {

constexpr std::size_t MAX_VERTICES_PER_FRAME = 4000;
constexpr float NEAR_USER_METRES = 15;

}  // namespace

std::size_t SurfaceFollowerRegistry::Add(SurfaceFollower& follower, Event<>& surfaceChanged) {
  // The exchange returns the previous event, so adding more followers with the same event does not
  // add the listener again.
  if (std::exchange(_surfaceChangedEvent, &surfaceChanged) != &surfaceChanged)
    surfaceChanged.AddListener(this, &SurfaceFollowerRegistry::OnSurfaceChanged);
  if (_freeIndices.empty()) {
    _freeIndices.push_back(_followerEntries.size());
    _followerEntries.emplace_back();
  }
  const std::size_t index = _freeIndices.back();
  _freeIndices.pop_back();
  _followerEntries[index] = {&follower};
  return index;
}

void SurfaceFollowerRegistry::Remove(std::size_t index) {
  _followerEntries[index] = {};
  _freeIndices.push_back(index);
}

void SurfaceFollowerRegistry::CacheBounds(std::size_t index) {
  FollowerEntry& entry = _followerEntries[index];
  if (!entry.Follower) return;
  entry.FollowerBounds = HorizontalBounds(entry.Follower->Object(), Object());
  entry.HasBounds = true;
}

void SurfaceFollowerRegistry::OnSurfaceChanged() {
  for (FollowerEntry& entry : _followerEntries) entry.IsHeightOutdated = true;
  SetEnabled(true);  // before the updates: if one of them throws an exception, the next frames do the others
  std::size_t updateCostInFrame = 0;
  if (const Camera* camera = Camera::Main()) {
    const Vector3 userPosition = camera->Object().Position(), userInRoot = Object().ToLocal(userPosition);
    for (std::size_t i = 0; i < _followerEntries.size(); ++i) {  // by index, as an update may add followers
      const FollowerEntry& entry = _followerEntries[i];
      // The stored bounds rule out distant followers cheaply. Entries without bounds go on to the
      // exact test.
      if (entry.HasBounds && HorizontalDistance(userInRoot, entry.FollowerBounds) >= NEAR_USER_METRES) continue;
      if (entry.Follower && entry.Follower->IsWithinDistance(NEAR_USER_METRES, userPosition))
        updateCostInFrame += UpdateFollower(i);
    }
  }
  UpdateOutdatedFollowers(updateCostInFrame);
}

std::size_t SurfaceFollowerRegistry::UpdateFollower(std::size_t index) {
  // Cleared before the update, so that a follower that throws an exception is not tried again in
  // each frame.
  _followerEntries[index].IsHeightOutdated = false;
  // This is a copy of the reference, as UpdateHeight may add entries and so move the list in
  // memory. It may also destroy the follower, hence the tests after the call.
  const Ref<SurfaceFollower> follower = _followerEntries[index].Follower;
  if (!follower) return 0;
  follower->UpdateHeight();
  if (follower) CacheBounds(index);
  return follower ? follower->CostOfUpdate() : 0;
}

void SurfaceFollowerRegistry::UpdateOutdatedFollowers(std::size_t updateCostInFrame) {
  for (std::size_t visitedCount = 0; visitedCount < _followerEntries.size(); ++visitedCount) {
    // Tested before an update, so the last one may exceed the limit: at 3900, a follower with a
    // cost of 500 is still updated. The component stays enabled and goes on in the next frame.
    if (updateCostInFrame >= MAX_VERTICES_PER_FRAME) return;
    // The index is kept between frames, so each portion starts where the last one ended and
    // followers late in the list get their turn.
    _lastVisitedIndex = (_lastVisitedIndex + 1) % _followerEntries.size();
    if (_followerEntries[_lastVisitedIndex].IsHeightOutdated) updateCostInFrame += UpdateFollower(_lastVisitedIndex);
  }
  SetEnabled(false);
}

void SurfaceFollowerRegistry::OnEveryFrame() { UpdateOutdatedFollowers(0); }

}  // namespace plom
