// The interface of the video module, which writes MP4 files. The programs load this module only when the first video
// starts, because its encoder needs eighty libraries.
#pragma once

#include <filesystem>
#include <vector>

#include "Media.h"

namespace plom {

constexpr const char* MP4_MODULE = "plom-video.so";  // beside the programs

class IMp4File {
 public:
  virtual ~IMp4File() = default;
  virtual void AddFrame(const FrameView& frame, double seconds) = 0;
  virtual void AddSoundSamples(const std::vector<float>& samples, double seconds) = 0;
  virtual void Close() = 0;  // call it once, at the end. Before that, the file cannot be played
};

}  // namespace plom

// Creates an IMp4File. Throws an exception with a readable text if that fails.
extern "C" plom::IMp4File* NewMp4File(const std::filesystem::path& path, const plom::VideoFormat& format);
