#include "Animation.h"

#include "Clock.h"
#include "SceneObject.h"

namespace plom {
namespace {

template <class Key>
auto ValueAt(const std::vector<Key>& keys, double seconds) {
  const auto nextKey = std::find_if(keys.begin(), keys.end(), [&](const Key& key) { return key.Seconds > seconds; });
  if (nextKey == keys.end()) return keys.back().Value;
  if (nextKey == keys.begin()) return nextKey->Value;
  const auto previous = std::prev(nextKey);
  const auto progress = static_cast<float>((seconds - previous->Seconds) / (nextKey->Seconds - previous->Seconds));
  const float eased = progress * progress * (3 - 2 * progress);
  return previous->Value + (nextKey->Value - previous->Value) * eased;
}

void SetPlacementPart(SceneObject& object, PlacementPart part, const Vector3& value) {
  switch (part) {
    case PlacementPart::Position: return object.SetLocalPosition(value);
    case PlacementPart::Rotation: return object.SetLocalEuler(value);
    case PlacementPart::Scale: return object.SetLocalScale(value);
  }
}

}  // namespace

double AnimationClip::Length() const {
  double length = Events.empty() ? 0 : Events.back().Seconds;
  for (const AnimationTrack& track : Tracks)
    if (!track.Keys.empty()) length = std::max(length, track.Keys.back().Seconds);
  for (const PlacementTrack& track : Placements)
    if (!track.Keys.empty()) length = std::max(length, track.Keys.back().Seconds);
  return length;
}

void Animator::AddClip(AnimationClip clip) {
  std::erase_if(_clips, [&](const auto& existing) { return existing->Name == clip.Name; });
  _clips.push_back(std::make_shared<AnimationClip>(std::move(clip)));
}

void Animator::Play(std::string_view name) {
  const auto clip =
      std::find_if(_clips.begin(), _clips.end(), [&](const auto& existing) { return existing->Name == name; });
  if (clip == _clips.end()) throw std::invalid_argument("There is no clip " + std::string(name) + ".");
  const auto playing = _playingClip = *clip;
  _clipSeconds = 0;
  _nextEventIndex = 0;
  ++_playCount;
  Apply(*playing, 0);
}

void Animator::Stop() { _playingClip = nullptr; }

void Animator::OnEveryFrame() {
  const auto clip = _playingClip;
  if (!clip) return;
  const int playCount = _playCount;
  const auto isStillPlaying = [&] { return _playingClip == clip && _playCount == playCount; };
  _clipSeconds += CurrentClock().FrameDelta();
  Apply(*clip, _clipSeconds);
  while (isStillPlaying() && _nextEventIndex < clip->Events.size() &&
         clip->Events[_nextEventIndex].Seconds <= _clipSeconds)
    clip->Events[_nextEventIndex++].Callback();
  const double length = clip->Length();
  if (!isStillPlaying() || _clipSeconds < length) return;
  if (clip->Loop) {
    _clipSeconds = length > 0 ? std::fmod(_clipSeconds, length) : 0;
    _nextEventIndex = 0;
  } else {
    _playingClip = nullptr;
  }
}

void Animator::Apply(const AnimationClip& clip, double seconds) const {
  for (const AnimationTrack& track : clip.Tracks)
    if (!track.Keys.empty()) track.Set(ValueAt(track.Keys, seconds));
  for (const PlacementTrack& track : clip.Placements)
    if (!track.Keys.empty()) SetPlacementPart(Object(), track.Part, ValueAt(track.Keys, seconds));
}

}  // namespace plom
