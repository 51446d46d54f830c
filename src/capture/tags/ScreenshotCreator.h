// Takes the photo for a tag or a note. It is a screenshot.
#pragma once

#include <string>

#include "Routine.h"
#include "Texture.h"

namespace plom {

class ScreenshotCreator {
 public:
  std::string ScreenshotData;  // JPG; empty if there is no photo, or if it came from the server
  TexturePtr Screenshot;       // may be null
  std::string Address;         // URL of the uploaded photo, or empty

  // Takes the photo at the end of this frame. The previous photo is kept until the routine has finished.
  Routine MakeScreenshot();
  bool HasScreenshot() const { return Screenshot != nullptr; }
  void RemoveScreenshot();
};

}  // namespace plom
