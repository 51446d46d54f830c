#include "Mp4Recorder.h"

#include <dlfcn.h>

#include "Jobs.h"
#include "MainThread.h"
#include "Mp4File.h"

namespace plom {
namespace {

// Returns a function of the video module, which is loaded at the first call and stays loaded.
void* LoadModuleFunction(const std::filesystem::path& modulePath, const char* functionName) {
  void* videoModule = dlopen(modulePath.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* moduleFunction = videoModule ? dlsym(videoModule, functionName) : nullptr;
  if (!moduleFunction) throw std::runtime_error(std::string("The video cannot be recorded: ") + dlerror() + ".");
  return moduleFunction;
}

std::filesystem::path TemporaryPathOf(std::filesystem::path file) { return file += ".part"; }

}  // namespace

Mp4Recorder::Mp4Recorder(std::filesystem::path modulePath) : _modulePath(std::move(modulePath)) {
  if (_modulePath.empty()) _modulePath = std::filesystem::read_symlink("/proc/self/exe").replace_filename(MP4_MODULE);
}
Mp4Recorder::~Mp4Recorder() = default;

void Mp4Recorder::Start(const std::filesystem::path& file, const VideoFormat& format) {
  const auto createMp4File = reinterpret_cast<decltype(&NewMp4File)>(LoadModuleFunction(_modulePath, "NewMp4File"));
  _mp4File.reset(createMp4File(TemporaryPathOf(file), format));
  _videoPath = file;
}

void Mp4Recorder::AddFrame(const FrameView& frame, double seconds) {
  if (frame.Rgba.size() != static_cast<std::size_t>(frame.Width) * static_cast<std::size_t>(frame.Height) * 4)
    throw std::invalid_argument("The number of bytes does not match the size of the video frame.");
  if (_mp4File && frame.Width > 0) _mp4File->AddFrame(frame, seconds);
}

void Mp4Recorder::AddSoundSamples(const std::vector<float>& samples, double seconds) {
  if (_mp4File) _mp4File->AddSoundSamples(samples, seconds);
}

void Mp4Recorder::Finish(std::function<void(const std::string& errorText)> onDone) {
  RunInThreadPool([file = std::exchange(_mp4File, nullptr), path = _videoPath, onDone = std::move(onDone)]() mutable {
    std::string errorText;
    try {
      if (file) file->Close();
    } catch (const std::exception& error) {
      errorText = error.what();
    }
    const bool isFileComplete = file && errorText.empty();
    file = nullptr;
    std::error_code fileError;
    if (isFileComplete) std::filesystem::rename(TemporaryPathOf(path), path, fileError);
    if (fileError) errorText = "The video cannot be recorded: " + fileError.message() + ".";
    if (!errorText.empty()) std::filesystem::remove(TemporaryPathOf(path), fileError);
    PostToMainThread([onDone = std::move(onDone), errorText] { onDone(errorText); });
  });
}

}  // namespace plom
