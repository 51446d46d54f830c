// One voice message from the phone's microphone.
#pragma once

#include <filesystem>
#include <optional>

#include "Media.h"

namespace plom {

class SoundCapturer {
 public:
  static constexpr int DEFAULT_AUDIO_LENGTH = 300;  // seconds that one recording holds

  SoundCapturer() = default;
  SoundCapturer(const SoundCapturer&) = delete;
  ~SoundCapturer() { StopRecordingWithoutSave(); }

  // False, with a line in the log, where no microphone listens.
  bool StartRecording();
  bool IsRecording() const { return _isRecording; }
  // Each of them frees the microphone. None, and no file, when nothing was heard.
  std::optional<SoundClip> StopRecordingWithoutSave();
  std::optional<std::filesystem::path> StopRecording(std::filesystem::path file);  // with ".wav" at its end

 private:
  bool _isRecording = false;
};

// WAV files with samples of 16 bits. What cannot be read is an std::runtime_error with a plain sentence.
std::string EncodeWav(const SoundClip& clip);
SoundClip DecodeWav(std::string_view bytes);

}  // namespace plom
