// Records videos like a phone: images and sound in one MP4 file.
#pragma once

#include <memory>

#include "Media.h"

namespace plom {

class IMp4File;

class Mp4Recorder : public IVideoRecorder {
 public:
  // modulePath is the video module, which writes the file. If empty, the module in the folder of this program is used.
  explicit Mp4Recorder(std::filesystem::path modulePath = {});
  ~Mp4Recorder() override;

  void Start(const std::filesystem::path& file, const VideoFormat& format) override;
  void AddFrame(const FrameView& frame, double seconds) override;
  void AddSoundSamples(const std::vector<float>& samples, double seconds) override;
  void Finish(std::function<void(const std::string& failure)> onDone) override;

 private:
  std::filesystem::path _modulePath, _videoPath;
  std::shared_ptr<IMp4File> _mp4File;
};

}  // namespace plom
