/*
 * Keeps sound clips in a map with lower-case names as keys, and plays them through the current
 * phone's speaker. The public list fills the map on the first frame; later changes go through
 * adding and removing by name. Normal playback remembers its id so that the next call can stop it,
 * while one-shot playback keeps no id and overlaps freely. A provider component looks up the
 * manager on its own first frame and forwards calls to it.
 */
#include "AudioClipsManager.h"

#include "LogManager.h"
#include "Phone.h"
#include "Scene.h"

namespace plom {
namespace {
constexpr float FULL_VOLUME = 1;
}

AudioClipsManager::AudioClipsManager()
    : AudioClips{{"Clicker", MakeClickSound()}}, _log(LogManager::GetLogger<AudioClipsManager>()) {}

void AudioClipsManager::OnFirstFrame() {
  // The first clip with a name wins: try_emplace leaves an existing entry untouched, also one that
  // AddAudioClip() stored before this frame.
  for (const auto& [name, clip] : AudioClips)
    if (!_clipsByName.try_emplace(ToLowerInvariant(name), clip).second)
      _log->LogError("Audio clip with name " + name + " is duplicated.");
}

void AudioClipsManager::PlayAudioClip(std::string_view name) {
  const auto clip = _clipsByName.find(ToLowerInvariant(name));
  // An unknown name returns before the stop below, so a clip that is already playing goes on.
  if (clip == _clipsByName.end()) {
    _log->LogWarning("Audio clip to play with name " + std::string(name) + " is not found.");
    return;
  }
  ISpeaker& speaker = *CurrentPhone().Speaker;
  if (_currentPlaybackId) speaker.Stop(*_currentPlaybackId);
  _currentPlaybackId = speaker.Play(clip->second, FULL_VOLUME, false);
}

void AudioClipsManager::PlayClipOneShot(std::string_view name) {
  const auto clip = _clipsByName.find(ToLowerInvariant(name));
  if (clip == _clipsByName.end())
    _log->LogWarning("Audio clip to play one shot with name " + std::string(name) + " is not found.");
  else
    CurrentPhone().Speaker->Play(clip->second, FULL_VOLUME, false);
}

void AudioClipsManager::AddAudioClip(std::string_view name, SoundClip clip, bool overrideDuplicate) {
  const std::string lowerCaseName = ToLowerInvariant(name);
  if (overrideDuplicate || !_clipsByName.contains(lowerCaseName))
    _clipsByName.insert_or_assign(lowerCaseName, std::move(clip));
  else
    _log->LogWarning("Audio source with name " + std::string(name) + " is duplicated.");
}

void AudioClipsManager::RemoveAudioClip(std::string_view name) { _clipsByName.erase(ToLowerInvariant(name)); }

SoundClip MakeClickSound() {
  constexpr double DURATION = 0.03, FREQUENCY = 1800, DECAY_RATE = 200;  // seconds, hertz, and per second
  SoundClip click;
  click.Samples.resize(static_cast<std::size_t>(DURATION * click.SamplesPerSecond));
  for (std::size_t i = 0; i < click.Samples.size(); ++i) {
    const double seconds = double(i) / click.SamplesPerSecond;
    // At the end of the click the exponent is about -200 * 0.03 = -6, and exp(-6) is about 0.0025,
    // so the sound has almost faded out when the samples stop.
    click.Samples[i] =
        static_cast<float>(0.5 * std::exp(-DECAY_RATE * seconds) * std::sin(2 * M_PI * FREQUENCY * seconds));
  }
  return click;
}

void AudioManagerProvider::OnFirstFrame() {
  _audioClipsManager = FindComponent<AudioClipsManager>();
  if (!_audioClipsManager)
    LogManager::GetLogger<AudioManagerProvider>()->LogError(
        "AudioClipsManager wasn`t initialized, please add AudioClipsManager to scene before call");
}

}  // namespace plom
