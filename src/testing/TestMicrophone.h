// A microphone that hears a steady sound for as long as the test's clock runs.
#pragma once

#include "Clock.h"
#include "Media.h"
#include "Phone.h"

namespace plom {

struct TestMicrophone : IMicrophone {
  bool HasDevice = true;

  // Becomes the phone's own.
  static std::shared_ptr<TestMicrophone> Install() {
    const auto microphone = std::make_shared<TestMicrophone>();
    CurrentPhone().Microphone = microphone;
    return microphone;
  }

  bool IsPresent() const override { return HasDevice; }
  bool Start(int maximumSeconds, int samplesPerSecond) override {
    _since = CurrentClock().MonotonicSeconds();
    _maximumSeconds = maximumSeconds;
    _rate = samplesPerSecond;
    return true;
  }
  bool IsRecording() const override { return _rate > 0; }
  std::vector<float> TakeSamples() override {
    const double seconds = std::min<double>(CurrentClock().MonotonicSeconds() - _since, _maximumSeconds);
    return std::vector<float>(static_cast<std::size_t>(std::lround(seconds * _rate)), 0.25f);
  }
  void Stop() override { _rate = 0; }

 private:
  double _since = 0;
  int _maximumSeconds = 0, _rate = 0;
};

}  // namespace plom
