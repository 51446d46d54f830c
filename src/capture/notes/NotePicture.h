// What a note shows: a photo or a film, and where its user stood and looked when it was taken or began.
#pragma once

#include <filesystem>

#include "GeoCoordinate.h"
#include "Texture.h"

namespace plom {

struct NotePicture {
  TexturePtr Preview;
  std::string Photo;           // JPG; empty in a film
  std::filesystem::path Film;  // empty in a photo, and until the phone has finished it; it lives no longer than this
  std::string Length;          // of the film, for the user
  bool HasFailed = false;      // the film could not be finished
  std::string Address;         // where the organisation keeps it; empty until it has been uploaded
  GeoCoordinate Viewpoint;
  double Heading = 0;  // degrees

  NotePicture() = default;
  NotePicture(const NotePicture&) = delete;
  ~NotePicture() {
    std::error_code ignored;
    if (!Film.empty()) std::filesystem::remove(Film, ignored);
  }

  bool IsFilm() const { return Photo.empty(); }
  bool IsWhole() const { return !Photo.empty() || !Film.empty(); }
};
using NotePicturePtr = std::shared_ptr<NotePicture>;

}  // namespace plom
