// Camera image, microphone, speaker and video recorder.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace plom {

// 4 bytes a pixel, row 0 at the bottom.
struct CameraFrame {
  int Width = 0;
  int Height = 0;
  std::vector<std::uint8_t> Rgba;
};

// A picture in the same order of bytes that someone else holds.
struct FrameView {
  int Width = 0;
  int Height = 0;
  std::span<const std::uint8_t> Rgba;
};

class ICameraImage {
 public:
  virtual ~ICameraImage() = default;
  // What the lens sees now, upright for the current screen orientation; empty without permission.
  virtual CameraFrame Capture(int maximumWidth) = 0;
};

struct SoundClip {
  int SamplesPerSecond = 44100;
  int Channels = 1;
  std::vector<float> Samples;  // -1 to 1, interleaved
  double Seconds() const { return Samples.empty() ? 0 : double(Samples.size()) / Channels / SamplesPerSecond; }
};

class IMicrophone {
 public:
  virtual ~IMicrophone() = default;
  virtual bool IsPresent() const = 0;
  // Records until it is stopped or the given length is full. False without a device or permission, and while a call has
  // the microphone: some systems give silence then.
  virtual bool Start(int maximumSeconds, int samplesPerSecond) = 0;
  virtual bool IsRecording() const = 0;
  // What was recorded since the last call.
  virtual std::vector<float> TakeSamples() = 0;
  virtual void Stop() = 0;
};

class ISpeaker {
 public:
  virtual ~ISpeaker() = default;
  // Starts playing and returns a number for the three calls below.
  virtual int Play(const SoundClip& clip, float volume, bool loop) = 0;
  virtual bool IsPlaying(int playing) const = 0;
  virtual double PositionSeconds(int playing) const = 0;
  virtual void Stop(int playing) = 0;
};

struct VideoFormat {
  int Width = 0, Height = 0;  // even numbers of pixels
  int FramesPerSecond = 30;
  int BitsPerSecond = 0;       // 0: as the phone sees fit
  double KeyFrameSeconds = 0;  // between two key frames; 0: as the phone sees fit
  int SamplesPerSecond = 0;    // 0: no sound
  int Channels = 0;
};

class IVideoRecorder {
 public:
  virtual ~IVideoRecorder() = default;
  // A new MP4 file, which gets its name as soon as it is whole. Throws a plain sentence when it cannot start.
  virtual void Start(const std::filesystem::path& file, const VideoFormat& format) = 0;
  virtual void AddFrame(const FrameView& frame, double seconds) = 0;
  virtual void AddSamples(const std::vector<float>& samples, double seconds) = 0;
  // Finishes the file on another thread, then calls back on the main thread; the text is empty or says what failed.
  virtual void Finish(std::function<void(const std::string& failure)> onDone) = 0;
};

}  // namespace plom
