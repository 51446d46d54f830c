// The photo or video of a note, with the user's position and heading when the photo was taken or the video started.
#pragma once

#include <filesystem>

#include "GeoCoordinate.h"
#include "Texture.h"

namespace plom {

struct NoteMedia {
  TexturePtr Preview;
  std::string Photo;  // content of the JPG file; empty for a video
  // Path of the video file, which the destructor deletes. Empty for a photo, and until the video is complete.
  std::filesystem::path VideoFile;
  std::string Length;           // duration of the video, as a text for the user
  bool HasVideoFailed = false;  // true if recording or finishing the video has failed
  std::string FileUrl;          // URL of the uploaded file, or empty
  GeoCoordinate UserLocation;
  double Heading = 0;  // degrees clockwise from north

  NoteMedia() = default;
  NoteMedia(const NoteMedia&) = delete;
  ~NoteMedia() {
    std::error_code ignoredError;
    if (!VideoFile.empty()) std::filesystem::remove(VideoFile, ignoredError);
  }

  bool IsVideo() const { return Photo.empty(); }
  bool IsComplete() const { return !Photo.empty() || !VideoFile.empty(); }
};
using NoteMediaPtr = std::shared_ptr<NoteMedia>;

}  // namespace plom
