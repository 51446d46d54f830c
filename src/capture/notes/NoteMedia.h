// The photo or video of a note, with the user's position and heading when the photo was taken or the video started.
#pragma once

#include <filesystem>

#include "GeoCoordinate.h"
#include "Texture.h"

namespace plom {

struct NoteMedia {
  TexturePtr Preview;
  std::string Photo;  // JPG; empty for a video
  // Empty for a photo, and until the phone has finished the video. The destructor deletes the file.
  std::filesystem::path VideoFile;
  std::string Length;      // duration of the video, as a text for the user
  bool HasFailed = false;  // true if the video could not be finished
  std::string Address;     // URL of the uploaded file, or empty
  GeoCoordinate Viewpoint;
  double Heading = 0;  // degrees

  NoteMedia() = default;
  NoteMedia(const NoteMedia&) = delete;
  ~NoteMedia() {
    std::error_code ignored;
    if (!VideoFile.empty()) std::filesystem::remove(VideoFile, ignored);
  }

  bool IsVideo() const { return Photo.empty(); }
  bool IsComplete() const { return !Photo.empty() || !VideoFile.empty(); }
};
using NoteMediaPtr = std::shared_ptr<NoteMedia>;

}  // namespace plom
