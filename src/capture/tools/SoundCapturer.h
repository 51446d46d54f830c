// Records a voice message with the phone's microphone.
#pragma once

#include <filesystem>
#include <optional>

#include "Media.h"

namespace plom {

class SoundCapturer {
 public:
  static constexpr int DEFAULT_AUDIO_LENGTH = 300;  // maximum seconds of a recording

  SoundCapturer() = default;
  SoundCapturer(const SoundCapturer&) = delete;
  ~SoundCapturer() { StopRecordingWithoutSave(); }

  // Returns false and logs an error if the microphone is missing or cannot record.
  bool StartRecording();
  bool IsRecording() const { return _isRecording; }
  // Both methods stop recording, and release the microphone. They return the sound or the path of its new WAV file. If
  // nothing was recorded, they return std::nullopt and write no file.
  std::optional<SoundClip> StopRecordingWithoutSave();
  std::optional<std::filesystem::path> StopRecording(std::filesystem::path file);  // appends ".wav" if missing

 private:
  bool _isRecording = false;
};

// Convert between a sound and a WAV file with 16-bit samples. DecodeWav throws std::runtime_error for other files. If
// the end of the file is missing, it returns the first part of the sound.
std::string EncodeWav(const SoundClip& clip);
SoundClip DecodeWav(std::string_view bytes);

}  // namespace plom
