// What a note shows: a photo or a film, and where its user stood and looked when it was taken or began.
#pragma once

#include <filesystem>

#include "GeoCoordinate.h"
#include "Texture.h"

namespace plom {

struct NoteMedia {
  TexturePtr Preview;
  std::string Photo;  // JPG; empty in a film
  std::filesystem::path
      VideoFile;           // empty in a photo, and until the phone has finished it; it lives no longer than this
  std::string Length;      // of the film, for the user
  bool HasFailed = false;  // the film could not be finished
  std::string Address;     // where the organisation keeps it; empty until it has been uploaded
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
