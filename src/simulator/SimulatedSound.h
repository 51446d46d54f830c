// A microphone that hears a tone, and a speaker: the desktop's own, or silence that lasts as long.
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
  int _maximumSeconds = 0;
  double _startSeconds = 0;
  std::int64_t _taken = 0;
};

class SimulatedSpeaker : public ISpeaker {
 public:
  explicit SimulatedSpeaker(bool isAudible) : _isAudible(isAudible) {}
  ~SimulatedSpeaker() override;
  int Play(const SoundClip& clip, float volume, bool loop) override;
  bool IsPlaying(int playing) const override;
  double PositionSeconds(int playing) const override;
  void Stop(int playing) override;

 private:
  struct Sound {
    SoundClip Clip;
    float Volume;
    bool Loops;
    double StartSeconds;
    double Place = 0;  // among the clip's samples of one channel; moved by the sound device's thread

    void AddTo(float* samples, int count);
  };
  void OpenDevice();

  bool _isAudible;
  std::uint32_t _device = 0;
  std::map<int, Sound> _sounds;  // changed only while the device is locked
  int _next = 1;
};

}  // namespace plom
