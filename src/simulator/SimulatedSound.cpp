#include "SimulatedSound.h"

#include <SDL.h>

#include <numbers>

#include "Clock.h"

namespace plom {
namespace {
constexpr double TONE_HERTZ = 440;
constexpr float TONE_LOUDNESS = 0.3f;
constexpr int DEVICE_RATE = 44100;
}  // namespace

bool SimulatedMicrophone::Start(int maximumSeconds, int samplesPerSecond) {
  if (!_permissions->IsGranted("RECORD_AUDIO")) return false;
  _maximumSeconds = maximumSeconds;
  _samplesPerSecond = samplesPerSecond;
  _startSeconds = CurrentClock().MonotonicSeconds();
  _taken = 0;
  return true;
}

std::vector<float> SimulatedMicrophone::TakeSamples() {
  if (!IsRecording()) return {};
  const double seconds = std::min<double>(CurrentClock().MonotonicSeconds() - _startSeconds, _maximumSeconds);
  const auto heard = static_cast<std::int64_t>(seconds * _samplesPerSecond);
  std::vector<float> samples;
  for (; _taken < heard; ++_taken)
    samples.push_back(TONE_LOUDNESS * static_cast<float>(std::sin(2 * std::numbers::pi * TONE_HERTZ *
                                                                  static_cast<double>(_taken) / _samplesPerSecond)));
  return samples;
}

SimulatedSpeaker::SimulatedSpeaker(bool hasDevice) {
  if (!hasDevice || SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) return;
  SDL_AudioSpec wanted{};
  wanted.freq = DEVICE_RATE;
  wanted.format = AUDIO_F32SYS;
  wanted.channels = 1;
  wanted.samples = 2048;
  _device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
  if (_device) SDL_PauseAudioDevice(_device, 0);
}

SimulatedSpeaker::~SimulatedSpeaker() {
  if (_device) SDL_CloseAudioDevice(_device);
}

int SimulatedSpeaker::Play(const SoundClip& clip, float volume, bool loop) {
  if (_device) {
    std::vector<float> samples;
    const double step = static_cast<double>(clip.SamplesPerSecond) / DEVICE_RATE;
    const std::size_t frames = clip.Samples.size() / static_cast<std::size_t>(std::max(clip.Channels, 1));
    for (double place = 0; place < static_cast<double>(frames); place += step)
      samples.push_back(clip.Samples[static_cast<std::size_t>(place) * static_cast<std::size_t>(clip.Channels)] *
                        volume);
    SDL_QueueAudio(_device, samples.data(), static_cast<Uint32>(samples.size() * sizeof(float)));
  }
  _sounds[_next] = {CurrentClock().MonotonicSeconds(), clip.Seconds(), loop};
  return _next++;
}

bool SimulatedSpeaker::IsPlaying(int playing) const {
  const auto sound = _sounds.find(playing);
  return sound != _sounds.end() && (sound->second.Loops || PositionSeconds(playing) < sound->second.Length);
}

double SimulatedSpeaker::PositionSeconds(int playing) const {
  const auto sound = _sounds.find(playing);
  if (sound == _sounds.end()) return 0;
  const double played = CurrentClock().MonotonicSeconds() - sound->second.Start;
  return sound->second.Loops ? std::fmod(played, std::max(sound->second.Length, 1e-3))
                             : std::min(played, sound->second.Length);
}

void SimulatedSpeaker::Stop(int playing) {
  if (_sounds.erase(playing) > 0 && _device) SDL_ClearQueuedAudio(_device);
}

}  // namespace plom
