// Clips of changing values, played by name.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "Component.h"
#include "Placement.h"

namespace plom {

struct Keyframe {
  double Seconds;
  float Value;
};

// One value that changes smoothly from key to key.
struct AnimationTrack {
  std::function<void(float)> Set;
  std::vector<Keyframe> Keys;  // by rising time
};

struct PlacementKeyframe {
  double Seconds;
  Vector3 Value;
};

enum class PlacementPart { Position, Rotation, Scale };  // below the parent; rotation in Euler degrees

// Moves the animator's own object.
struct PlacementTrack {
  PlacementPart Part;
  std::vector<PlacementKeyframe> Keys;  // by rising time
};

struct AnimationEvent {
  double Seconds;
  std::function<void()> Happen;
};

struct AnimationClip {
  std::string Name;
  std::vector<AnimationTrack> Tracks;
  std::vector<AnimationEvent> Events;  // by rising time
  bool Loop = false;
  std::vector<PlacementTrack> Placements;

  double Length() const;  // seconds
};

class Animator : public Component {
 public:
  // A clip of the same name is replaced.
  void AddClip(AnimationClip clip);
  // Replaces a running clip together with its pending events. An unknown name is an std::invalid_argument.
  void Play(std::string_view name);
  void Stop();
  bool IsPlaying() const { return static_cast<bool>(_playing); }
  bool IsPlaying(std::string_view name) const { return _playing && _playing->Name == name; }

  void OnEveryFrame() override;

 private:
  void Show(const AnimationClip& clip, double seconds) const;

  std::vector<std::shared_ptr<AnimationClip>> _clips;
  std::shared_ptr<AnimationClip> _playing;  // shared: an event may replace it
  double _seconds = 0;
  std::size_t _nextEvent = 0;
  int _plays = 0;  // tells whether an event has started the same clip anew
};

}  // namespace plom
