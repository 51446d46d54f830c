// Takes the photo for a tag or a note. It is a screenshot.
#pragma once

#include <string>

#include "Routine.h"
#include "Texture.h"

namespace plom {

class ScreenshotCreator {
 public:
  std::string ScreenshotData;  // content of the JPG file; empty without a photo, or if the photo is from the server
  TexturePtr Screenshot;       // null without a photo, or until the photo is loaded from the server
  std::string FileUrl;         // URL of the photo on the server; empty before the upload

  // Takes the photo at the end of this frame. The previous photo is kept until the routine has finished.
  Routine MakeScreenshot();
  bool HasScreenshot() const { return Screenshot != nullptr; }
  void RemoveScreenshot();
};

}  // namespace plom
