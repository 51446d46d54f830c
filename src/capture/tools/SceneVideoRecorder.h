// Records videos of the camera image with the scene, but without widgets.
#pragma once

#include <filesystem>
#include <functional>

#include "Component.h"
#include "Media.h"
#include "Texture.h"

namespace plom {

// The format of all videos that the user records for notes and as recordings of a site.
inline constexpr VideoFormat PORTRAIT_VIDEO_FORMAT{
    .Width = 1080, .Height = 1920, .FramesPerSecond = 30, .BitsPerSecond = 5909760, .SecondsBetweenKeyFrames = 3};

class SceneVideoRecorder : public Component {
 public:
  // Recording stops if the disk has less free space than this. The space is needed to finish the video, and to save its
  // preview and the list of recordings. On a full disk, the user would lose the video.
  std::uintmax_t MinFreeBytes = std::uintmax_t{16} << 20;

  bool HasFreeSpace() const;  // true if at least MinFreeBytes are free, or if the free space is unknown

  // Starts a new file in the phone's data folder, and discards a video that is still being recorded. Throws an
  // exception with a readable text if recording cannot start.
  void Start(const VideoFormat& format);
  // True while a video is being recorded. Recording also stops by itself after a failure, or if the disk is nearly
  // full. Call Finish() in these cases, too.
  bool IsRunning() const { return _recordingRoutine.IsRunning(); }

  // Path of the video between Start() and Finish(), otherwise empty. The file exists only when the video is complete.
  const std::filesystem::path& VideoPath() const { return _videoFile; }

  // Stops recording. Calls back when the file is complete, even if this component has been destroyed. After a failure,
  // the path is empty, and the file is deleted.
  using FinishedCallback = std::function<void(const std::filesystem::path& file, const std::string& failure)>;
  void Finish(FinishedCallback onDone);
  // Stops recording and deletes the file. Destroying the component does the same.
  void Discard();

  void OnDestroyed() override { Discard(); }

 private:
  static Routine RecordFrames(SceneVideoRecorder* recorder);
  void AddFrame();

  std::filesystem::path _videoFile;
  VideoFormat _videoFormat;
  TexturePtr _frameTexture;
  RoutineHandle _recordingRoutine;
  double _startedAt = 0;
  std::int64_t _dueFrameCount = 0;  // frames that the video should have by now; some may have been skipped
  std::string _recordingFailure;
};

}  // namespace plom
