// Films what the main camera sees: the phone's picture with the scene, without widgets.
#pragma once

#include <filesystem>
#include <functional>

#include "Component.h"
#include "Media.h"
#include "Texture.h"

namespace plom {

// As notes and reality captures send it.
inline constexpr VideoFormat PORTRAIT_VIDEO_FORMAT{
    .Width = 1080, .Height = 1920, .FramesPerSecond = 30, .BitsPerSecond = 5909760, .KeyFrameSeconds = 3};

class SceneVideoRecorder : public Component {
 public:
  // That the film leaves for its own end, its preview and the list of recordings: a full disk would cost all of it.
  std::uintmax_t MinFreeBytes = std::uintmax_t{16} << 20;

  bool HasFreeSpace() const;  // on the disk, for a recording of any kind

  // Into a new file of the phone's data folder. Throws a plain sentence when it cannot.
  void Start(const VideoFormat& format);
  bool IsRunning() const { return _filming.IsRunning(); }  // no longer once a frame finds no room

  const std::filesystem::path& File() const { return _file; }  // of the running film; it exists once that is whole

  // The file is whole in a later frame, even when this component is gone by then. A failure leaves no file.
  using Finished = std::function<void(const std::filesystem::path& file, const std::string& failure)>;
  void Finish(Finished onDone);
  // Ends it without a file, as does destroying the component.
  void Discard();

  void OnDestroyed() override { Discard(); }

 private:
  static Routine Film(SceneVideoRecorder* film);
  void AddFrame();

  std::filesystem::path _file;
  VideoFormat _format;
  TexturePtr _picture;
  RoutineHandle _filming;
  double _start = 0;
  std::int64_t _frames = 0;  // that should have been taken by now
  std::string _failure;
};

}  // namespace plom
