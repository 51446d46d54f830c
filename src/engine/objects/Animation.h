// Animation clips change values and the placement of an object over time. An Animator plays them by name.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "Component.h"
#include "Placement.h"

namespace plom {

struct Keyframe {
  double SecondsInClip;  // since the start of the clip
  float Value;
};

// One value that changes smoothly from keyframe to keyframe.
struct AnimationTrack {
  std::function<void(float)> SetValue;
  std::vector<Keyframe> Keyframes;  // sorted by time
};

struct PlacementKeyframe {
  double SecondsInClip;
  Vector3 Value;
};

enum class PlacementPart { Position, Rotation, Scale };  // relative to the parent; rotation in Euler degrees

// Moves, rotates or scales the Animator's object.
struct PlacementTrack {
  PlacementPart Part;
  std::vector<PlacementKeyframe> Keyframes;  // sorted by time
};

struct AnimationEvent {
  double SecondsInClip;
  std::function<void()> Callback;
};

struct AnimationClip {
  std::string Name;
  std::vector<AnimationTrack> Tracks;
  std::vector<AnimationEvent> Events;  // sorted by time
  bool Loop = false;                   // if true, the clip restarts at its end
  std::vector<PlacementTrack> PlacementTracks;

  double Length() const;  // seconds
};

class Animator : public Component {
 public:
  // Replaces a clip with the same name.
  void AddClip(AnimationClip clip);
  // Starts a clip. If a clip is already playing, its remaining events are not raised. Throws std::invalid_argument if
  // no clip has this name.
  void Play(std::string_view name);
  void Stop();
  bool IsPlaying() const { return static_cast<bool>(_playingClip); }
  bool IsPlaying(std::string_view name) const { return _playingClip && _playingClip->Name == name; }

  void OnEveryFrame() override;

 private:
  void ApplyClip(const AnimationClip& clip, double seconds) const;

  std::vector<std::shared_ptr<AnimationClip>> _clips;
  std::shared_ptr<AnimationClip> _playingClip;  // shared, because an event may replace the clip while it is playing
  double _secondsInClip = 0;
  std::size_t _nextEventIndex = 0;
  int _playCallCount = 0;  // number of Play() calls, to detect that an event has restarted the same clip
};

}  // namespace plom
