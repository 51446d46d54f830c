// Camera image, microphone, speaker and video recorder.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace plom {

// An image with 4 bytes per pixel. The first row is at the bottom.
struct CameraFrame {
  int Width = 0;
  int Height = 0;
  std::vector<std::uint8_t> Rgba;
};

// A view of an image in the format of CameraFrame. It neither copies nor owns the bytes.
struct FrameView {
  int Width = 0;
  int Height = 0;
  std::span<const std::uint8_t> Rgba;
};

class ICameraImage {
 public:
  virtual ~ICameraImage() = default;
  // Returns the current camera image, in the screen's orientation. The image is empty without the camera permission.
  virtual CameraFrame Capture(int maximumWidth) = 0;
};

struct SoundClip {
  int SamplesPerSecond = 44100;
  int Channels = 1;
  std::vector<float> Samples;  // -1 to 1, interleaved
  double DurationSeconds() const { return Samples.empty() ? 0 : double(Samples.size()) / Channels / SamplesPerSecond; }
};

class IMicrophone {
 public:
  virtual ~IMicrophone() = default;
  virtual bool IsPresent() const = 0;
  // Records until Stop() is called or the maximum duration is reached. Returns false without a microphone or
  // permission, and during a phone call, because some systems record silence then.
  virtual bool Start(int maximumSeconds, int samplesPerSecond) = 0;
  virtual bool IsRecording() const = 0;
  // Returns the samples that were recorded since the last call.
  virtual std::vector<float> TakeSamples() = 0;
  virtual void Stop() = 0;
};

class ISpeaker {
 public:
  virtual ~ISpeaker() = default;
  // Starts playing a clip. Returns the playbackId for the three methods below.
  virtual int Play(const SoundClip& clip, float volume, bool loop) = 0;
  virtual bool IsPlaying(int playbackId) const = 0;
  virtual double PositionSeconds(int playbackId) const = 0;
  virtual void Stop(int playbackId) = 0;
};

struct VideoFormat {
  int Width = 0, Height = 0;  // even numbers of pixels
  int FramesPerSecond = 30;
  int BitsPerSecond = 0;               // 0: the phone chooses
  double SecondsBetweenKeyFrames = 0;  // time between two key frames; 0: the phone chooses
  int SamplesPerSecond = 0;            // 0: no sound
  int Channels = 0;
};

class IVideoRecorder {
 public:
  virtual ~IVideoRecorder() = default;
  // Starts a new MP4 file, which gets its name only when it is complete. Throws an exception with a readable text if
  // recording cannot start.
  virtual void Start(const std::filesystem::path& file, const VideoFormat& format) = 0;
  virtual void AddFrame(const FrameView& frame, double seconds) = 0;
  virtual void AddSoundSamples(const std::vector<float>& samples, double seconds) = 0;
  // Finishes the file on another thread, then calls onDone on the main thread. The text describes the failure. It is
  // empty after a success.
  virtual void Finish(std::function<void(const std::string& failure)> onDone) = 0;
};

}  // namespace plom
