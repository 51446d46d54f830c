// An MP4 file while it is written. The encoder brings eighty libraries along, so it is a module for the first film to
// open.
#pragma once

#include <filesystem>
#include <vector>

#include "Media.h"

namespace plom {

constexpr const char* MP4_MODULE = "plom-film.so";  // beside the programs

class IMp4File {
 public:
  virtual ~IMp4File() = default;
  virtual void AddFrame(const FrameView& frame, double seconds) = 0;
  virtual void AddSamples(const std::vector<float>& samples, double seconds) = 0;
  virtual void Close() = 0;  // once, at the end: before that the file cannot be played
};

}  // namespace plom

// What the module is opened for. Throws a plain sentence when the file cannot be begun.
extern "C" plom::IMp4File* NewMp4File(const std::filesystem::path& path, const plom::VideoFormat& format);
