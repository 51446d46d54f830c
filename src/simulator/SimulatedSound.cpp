/*
 * Generates microphone samples and plays clips, both timed by CurrentClock() and not by the audio
 * hardware. Each TakeSamples() works out how many samples should exist by now and makes the ones
 * not yet taken. The speaker's playbacks are changed by the application and read by SDL's audio
 * thread for mixing, so a change needs the device lock. The clock decides whether a sound has
 * ended, which also works without a device.
 */
#include "SimulatedSound.h"

#include <SDL.h>

#include <numbers>

#include "Clock.h"

namespace plom {
namespace {
constexpr double TONE_HERTZ = 440;
constexpr float TONE_LOUDNESS = 0.3f;
constexpr int DEVICE_SAMPLES_PER_SECOND = 44100;

// Locks the sound device: while an instance exists, the device's thread does not call back.
class SoundDeviceLock {
 public:
  explicit SoundDeviceLock(SDL_AudioDeviceID device) : _soundDevice(device) {
    // A silent speaker has device 0, and then there is no thread to keep out.
    if (_soundDevice) SDL_LockAudioDevice(_soundDevice);
  }
  ~SoundDeviceLock() {
    if (_soundDevice) SDL_UnlockAudioDevice(_soundDevice);
  }
  SoundDeviceLock(const SoundDeviceLock&) = delete;

 private:
  const SDL_AudioDeviceID _soundDevice;
};

}  // namespace

bool SimulatedMicrophone::Start(int maximumSeconds, int samplesPerSecond) {
  if (!_permissions->IsGranted("RECORD_AUDIO")) return false;
  _maxRecordingSeconds = maximumSeconds;
  _samplesPerSecond = samplesPerSecond;
  _recordingStartedAt = CurrentClock().MonotonicSeconds();
  _takenSampleCount = 0;
  return true;
}

std::vector<float> SimulatedMicrophone::TakeSamples() {
  if (!IsRecording()) return {};
  // After the maximum length no more samples appear, but IsRecording() stays true until Stop().
  const double recordedSeconds =
      std::min<double>(CurrentClock().MonotonicSeconds() - _recordingStartedAt, _maxRecordingSeconds);
  const auto recordedSampleCount = static_cast<std::int64_t>(recordedSeconds * _samplesPerSecond);
  std::vector<float> samples;
  // The wave is computed from the running count, so consecutive blocks join without a jump. After
  // 0.5 seconds at 16000 samples per second, 8000 are due; if 7000 were taken before, this adds
  // 1000.
  for (; _takenSampleCount < recordedSampleCount; ++_takenSampleCount)
    samples.push_back(TONE_LOUDNESS *
                      static_cast<float>(std::sin(2 * std::numbers::pi * TONE_HERTZ *
                                                  static_cast<double>(_takenSampleCount) / _samplesPerSecond)));
  return samples;
}

SimulatedSpeaker::~SimulatedSpeaker() {
  // Closing ends the callbacks before the playbacks they read are destroyed.
  if (_soundDevice) SDL_CloseAudioDevice(_soundDevice);
}

void SimulatedSpeaker::OpenSoundDevice() {
  // The flag is cleared before the attempt, so a device that fails to open is not tried again.
  if (!std::exchange(_mustOpenSoundDevice, false) || SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) return;
  SDL_AudioSpec requestedFormat{};
  requestedFormat.freq = DEVICE_SAMPLES_PER_SECOND;
  requestedFormat.format = AUDIO_F32SYS;
  requestedFormat.channels = 1;
  requestedFormat.samples = 1024;
  requestedFormat.userdata = this;
  requestedFormat.callback = [](void* speaker, Uint8* bytes, int size) {
    // MixInto() adds to the buffer, so it must start as silence.
    std::fill_n(bytes, size, Uint8(0));
    for (auto& [playbackId, playback] : static_cast<SimulatedSpeaker*>(speaker)->_playbacks)
      playback.MixInto(reinterpret_cast<float*>(bytes), size / static_cast<int>(sizeof(float)));
  };
  // With 0 as the allowed changes, SDL converts to the hardware's format itself, and the callback
  // can rely on mono floats. The device opens paused.
  _soundDevice = SDL_OpenAudioDevice(nullptr, 0, &requestedFormat, nullptr, 0);
  if (_soundDevice) SDL_PauseAudioDevice(_soundDevice, 0);
}

void SimulatedSpeaker::Playback::MixInto(float* samples, int count) {
  const auto channelCount = static_cast<std::size_t>(std::max(Clip.Channels, 1));
  const std::size_t samplesPerChannel = Clip.Samples.size() / channelCount;
  // The step converts the sample rate: a clip with 22050 samples per second advances by 0.5, so
  // each sample is used twice. Of several channels, the first is heard.
  for (int i = 0; i < count && samplesPerChannel > 0;
       ++i, NextSamplePosition += static_cast<double>(Clip.SamplesPerSecond) / DEVICE_SAMPLES_PER_SECOND) {
    if (NextSamplePosition >= static_cast<double>(samplesPerChannel)) {
      if (!IsLooping) return;
      NextSamplePosition = 0;
    }
    samples[i] += Clip.Samples[static_cast<std::size_t>(NextSamplePosition) * channelCount] * Volume;
  }
}

int SimulatedSpeaker::Play(const SoundClip& clip, float volume, bool loop) {
  OpenSoundDevice();
  const SoundDeviceLock lock(_soundDevice);
  // Finished playbacks are removed here, at the next Play(), and not when they end.
  std::erase_if(_playbacks, [this](const auto& playback) { return !IsPlaying(playback.first); });
  _playbacks.try_emplace(_nextPlaybackId, Playback{clip, volume, loop, CurrentClock().MonotonicSeconds()});
  return _nextPlaybackId++;
}

bool SimulatedSpeaker::IsPlaying(int playbackId) const {
  const auto playback = _playbacks.find(playbackId);
  return playback != _playbacks.end() &&
         (playback->second.IsLooping || PositionSeconds(playbackId) < playback->second.Clip.DurationSeconds());
}

double SimulatedSpeaker::PositionSeconds(int playbackId) const {
  const auto playback = _playbacks.find(playbackId);
  if (playback == _playbacks.end()) return 0;
  const double playedSeconds = CurrentClock().MonotonicSeconds() - playback->second.StartedAt;
  const double clipSeconds = playback->second.Clip.DurationSeconds();
  // The lower limit keeps fmod from dividing by zero for an empty clip.
  return playback->second.IsLooping ? std::fmod(playedSeconds, std::max(clipSeconds, 1e-3))
                                    : std::min(playedSeconds, clipSeconds);
}

void SimulatedSpeaker::Stop(int playbackId) {
  const SoundDeviceLock lock(_soundDevice);
  _playbacks.erase(playbackId);
}

}  // namespace plom
