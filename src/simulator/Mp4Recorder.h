// Videos as phones write them: pictures and sound in one MP4 file.
#pragma once

#include <memory>

#include "Media.h"

namespace plom {

class Mp4Recorder : public IVideoRecorder {
 public:
  Mp4Recorder();
  ~Mp4Recorder() override;

  void Start(const std::filesystem::path& file, const VideoFormat& format) override;
  void AddFrame(const FrameView& frame, double seconds) override;
  void AddSamples(const std::vector<float>& samples, double seconds) override;
  void Finish(std::function<void(const std::string& failure)> onDone) override;

 private:
  class File;
  std::shared_ptr<File> _file;
};

}  // namespace plom
