// A microphone that records a test tone, and a speaker. Sounds have their usual duration even if the speaker is silent.
#pragma once

#include <map>

#include "Media.h"
#include "System.h"

namespace plom {

class SimulatedMicrophone : public IMicrophone {
 public:
  explicit SimulatedMicrophone(std::shared_ptr<IPermissions> permissions) : _permissions(std::move(permissions)) {}
  bool IsPresent() const override { return true; }
  bool Start(int maximumSeconds, int samplesPerSecond) override;
  bool IsRecording() const override { return _samplesPerSecond > 0; }
  std::vector<float> TakeSamples() override;
  void Stop() override { _samplesPerSecond = 0; }

 private:
  std::shared_ptr<IPermissions> _permissions;
  int _samplesPerSecond = 0;
  int _maxRecordingSeconds = 0;
  double _recordingStartedAt = 0;
  std::int64_t _takenSampleCount = 0;
};

class SimulatedSpeaker : public ISpeaker {
 public:
  explicit SimulatedSpeaker(bool isAudible) : _mustOpenSoundDevice(isAudible) {}
  ~SimulatedSpeaker() override;
  int Play(const SoundClip& clip, float volume, bool loop) override;
  bool IsPlaying(int playbackId) const override;
  double PositionSeconds(int playbackId) const override;
  void Stop(int playbackId) override;

 private:
  struct Playback {
    SoundClip Clip;
    float Volume;
    bool IsLooping;
    double StartedAt;
    double NextSamplePosition = 0;  // in samples of one channel. Changed by the sound device's thread

    void MixInto(float* samples, int count);
  };
  void OpenSoundDevice();

  bool _mustOpenSoundDevice;  // false for a silent speaker, and after the first sound
  std::uint32_t _soundDevice = 0;
  std::map<int, Playback> _playbacks;  // changed only while the device is locked
  int _nextPlaybackId = 1;
};

}  // namespace plom
