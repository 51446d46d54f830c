#include "SurfaceFollowerRegistry.h"

#include "Camera.h"
#include "HorizontalBounds.h"

namespace plom {
namespace {

constexpr std::size_t VERTICES_A_FRAME = 4000;
constexpr float NEAR_THE_USER = 15;  // metres

}  // namespace

std::size_t SurfaceFollowerRegistry::Add(SurfaceFollower& follower, Event<>& surfaceChanged) {
  if (std::exchange(_surfaceChanged, &surfaceChanged) != &surfaceChanged)
    surfaceChanged.AddListener(this, &SurfaceFollowerRegistry::SurfaceHasChanged);
  if (_free.empty()) {
    _free.push_back(_entries.size());
    _entries.emplace_back();
  }
  const std::size_t number = _free.back();
  _free.pop_back();
  _entries[number] = {&follower};
  return number;
}

void SurfaceFollowerRegistry::Remove(std::size_t number) {
  _entries[number] = {};
  _free.push_back(number);
}

void SurfaceFollowerRegistry::CachePosition(std::size_t number) {
  Entry& entry = _entries[number];
  if (!entry.Follower) return;
  entry.Extent = HorizontalBounds(entry.Follower->Object(), Object());
  entry.IsPlaced = true;
}

void SurfaceFollowerRegistry::SurfaceHasChanged() {
  for (Entry& entry : _entries) entry.IsBehind = true;
  SetEnabled(true);  // first: if one follower throws, the next frames move the others
  std::size_t cost = 0;
  if (const Camera* eye = Camera::Main()) {
    const Vector3 user = eye->Object().Position(), userInRoot = Object().ToLocal(user);
    for (std::size_t i = 0; i < _entries.size(); ++i) {  // who follows may make others
      const Entry& entry = _entries[i];
      if (entry.IsPlaced && HorizontalDistance(userInRoot, entry.Extent) >= NEAR_THE_USER) continue;
      if (entry.Follower && entry.Follower->IsWithin(NEAR_THE_USER, user)) cost += BringUp(i);
    }
  }
  BringUpOthers(cost);
}

std::size_t SurfaceFollowerRegistry::BringUp(std::size_t number) {
  _entries[number].IsBehind = false;
  const Ref<SurfaceFollower> follower = _entries[number].Follower;
  if (!follower) return 0;
  follower->UpdateHeight();
  if (follower) CachePosition(number);
  return follower ? follower->Cost() : 0;
}

void SurfaceFollowerRegistry::BringUpOthers(std::size_t cost) {
  for (std::size_t looked = 0; looked < _entries.size(); ++looked) {
    if (cost >= VERTICES_A_FRAME) return;
    _next = (_next + 1) % _entries.size();
    if (_entries[_next].IsBehind) cost += BringUp(_next);
  }
  SetEnabled(false);
}

void SurfaceFollowerRegistry::OnEveryFrame() { BringUpOthers(0); }

}  // namespace plom
