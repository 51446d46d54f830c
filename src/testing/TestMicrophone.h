// A microphone that records a constant signal. The number of samples depends on the test's clock.
#pragma once

#include "Clock.h"
#include "Media.h"
#include "Phone.h"

namespace plom {

struct TestMicrophone : IMicrophone {
  bool HasMicrophone = true;

  // Replaces the phone's microphone.
  static std::shared_ptr<TestMicrophone> Install() {
    const auto microphone = std::make_shared<TestMicrophone>();
    CurrentPhone().Microphone = microphone;
    return microphone;
  }

  bool IsPresent() const override { return HasMicrophone; }
  bool Start(int maximumSeconds, int samplesPerSecond) override {
    _recordingStartedAt = CurrentClock().MonotonicSeconds();
    _maxRecordingSeconds = maximumSeconds;
    _samplesPerSecond = samplesPerSecond;
    return true;
  }
  bool IsRecording() const override { return _samplesPerSecond > 0; }
  std::vector<float> TakeSamples() override {
    const double seconds =
        std::min<double>(CurrentClock().MonotonicSeconds() - _recordingStartedAt, _maxRecordingSeconds);
    return std::vector<float>(static_cast<std::size_t>(std::lround(seconds * _samplesPerSecond)), 0.25f);
  }
  void Stop() override { _samplesPerSecond = 0; }

 private:
  double _recordingStartedAt = 0;
  int _maxRecordingSeconds = 0, _samplesPerSecond = 0;
};

}  // namespace plom
