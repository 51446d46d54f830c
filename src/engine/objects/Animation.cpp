#include "Animation.h"

#include "Clock.h"

namespace plom {
namespace {

float ValueAt(const std::vector<Keyframe>& keys, double seconds) {
  const auto next = std::find_if(keys.begin(), keys.end(), [&](const Keyframe& key) { return key.Seconds > seconds; });
  if (next == keys.end()) return keys.back().Value;
  if (next == keys.begin()) return next->Value;
  const auto last = std::prev(next);
  const auto share = static_cast<float>((seconds - last->Seconds) / (next->Seconds - last->Seconds));
  const float eased = share * share * (3 - 2 * share);
  return last->Value + (next->Value - last->Value) * eased;
}

}  // namespace

double AnimationClip::Length() const {
  double length = Events.empty() ? 0 : Events.back().Seconds;
  for (const AnimationTrack& track : Tracks)
    if (!track.Keys.empty()) length = std::max(length, track.Keys.back().Seconds);
  return length;
}

void Animator::AddClip(AnimationClip clip) {
  std::erase_if(_clips, [&](const auto& known) { return known->Name == clip.Name; });
  _clips.push_back(std::make_shared<AnimationClip>(std::move(clip)));
}

void Animator::Play(std::string_view name) {
  const auto clip = std::find_if(_clips.begin(), _clips.end(), [&](const auto& known) { return known->Name == name; });
  if (clip == _clips.end()) throw std::invalid_argument("There is no clip " + std::string(name) + ".");
  _playing = *clip;
  _seconds = 0;
  _nextEvent = 0;
  Show(0);
}

void Animator::Stop() { _playing = nullptr; }

void Animator::OnEveryFrame() {
  const auto clip = _playing;
  if (!clip) return;
  _seconds += CurrentClock().FrameDelta();
  Show(_seconds);
  while (_playing == clip && _nextEvent < clip->Events.size() && clip->Events[_nextEvent].Seconds <= _seconds)
    clip->Events[_nextEvent++].Happen();
  if (_playing != clip || _seconds < clip->Length()) return;
  if (clip->Loop) {
    _seconds = 0;
    _nextEvent = 0;
  } else {
    _playing = nullptr;
  }
}

void Animator::Show(double seconds) const {
  for (const AnimationTrack& track : _playing->Tracks)
    if (!track.Keys.empty()) track.Set(ValueAt(track.Keys, seconds));
}

}  // namespace plom
