#include "Animation.h"

#include "Clock.h"
#include "SceneObject.h"

namespace plom {
namespace {

template <class AnyKeyframe>
auto ValueAt(const std::vector<AnyKeyframe>& keyframes, double seconds) {
  const auto nextKeyframe = std::find_if(keyframes.begin(), keyframes.end(),
                                         [&](const AnyKeyframe& keyframe) { return keyframe.SecondsInClip > seconds; });
  if (nextKeyframe == keyframes.end()) return keyframes.back().Value;
  if (nextKeyframe == keyframes.begin()) return nextKeyframe->Value;
  const auto previousKeyframe = std::prev(nextKeyframe);
  const auto progress = static_cast<float>((seconds - previousKeyframe->SecondsInClip) /
                                           (nextKeyframe->SecondsInClip - previousKeyframe->SecondsInClip));
  const float easedProgress = progress * progress * (3 - 2 * progress);
  return previousKeyframe->Value + (nextKeyframe->Value - previousKeyframe->Value) * easedProgress;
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
  double clipSeconds = Events.empty() ? 0 : Events.back().SecondsInClip;
  for (const AnimationTrack& track : Tracks)
    if (!track.Keyframes.empty()) clipSeconds = std::max(clipSeconds, track.Keyframes.back().SecondsInClip);
  for (const PlacementTrack& track : PlacementTracks)
    if (!track.Keyframes.empty()) clipSeconds = std::max(clipSeconds, track.Keyframes.back().SecondsInClip);
  return clipSeconds;
}

void Animator::AddClip(AnimationClip clip) {
  std::erase_if(_clips, [&](const auto& existing) { return existing->Name == clip.Name; });
  _clips.push_back(std::make_shared<AnimationClip>(std::move(clip)));
}

void Animator::Play(std::string_view name) {
  const auto foundClip =
      std::find_if(_clips.begin(), _clips.end(), [&](const auto& existing) { return existing->Name == name; });
  if (foundClip == _clips.end()) throw std::invalid_argument("There is no clip " + std::string(name) + ".");
  const auto playingClip = _playingClip = *foundClip;
  _secondsInClip = 0;
  _nextEventIndex = 0;
  ++_playCallCount;
  ApplyClip(*playingClip, 0);
}

void Animator::Stop() { _playingClip = nullptr; }

void Animator::OnEveryFrame() {
  const auto clip = _playingClip;
  if (!clip) return;
  const int playCallCount = _playCallCount;
  const auto isStillPlaying = [&] { return _playingClip == clip && _playCallCount == playCallCount; };
  _secondsInClip += CurrentClock().FrameDelta();
  ApplyClip(*clip, _secondsInClip);
  while (isStillPlaying() && _nextEventIndex < clip->Events.size() &&
         clip->Events[_nextEventIndex].SecondsInClip <= _secondsInClip)
    clip->Events[_nextEventIndex++].Callback();
  const double clipSeconds = clip->Length();
  if (!isStillPlaying() || _secondsInClip < clipSeconds) return;
  if (clip->Loop) {
    _secondsInClip = clipSeconds > 0 ? std::fmod(_secondsInClip, clipSeconds) : 0;
    _nextEventIndex = 0;
  } else {
    _playingClip = nullptr;
  }
}

void Animator::ApplyClip(const AnimationClip& clip, double seconds) const {
  for (const AnimationTrack& track : clip.Tracks)
    if (!track.Keyframes.empty()) track.SetValue(ValueAt(track.Keyframes, seconds));
  for (const PlacementTrack& track : clip.PlacementTracks)
    if (!track.Keyframes.empty()) SetPlacementPart(Object(), track.Part, ValueAt(track.Keyframes, seconds));
}

}  // namespace plom
