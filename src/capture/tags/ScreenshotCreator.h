// The photo of a tag or a note: the screen as the user sees it.
#pragma once

#include <string>

#include "Routine.h"
#include "Texture.h"

namespace plom {

class ScreenshotCreator {
 public:
  std::string ScreenshotData;  // JPG; empty without a photo of one's own
  TexturePtr Screenshot;       // or none
  std::string Address;         // where the organisation keeps it; empty until it has been uploaded

  // At the end of this frame. The photo is there when the routine has ended; until then the former one stays.
  Routine MakeScreenshot();
  bool HasScreenshot() const { return Screenshot != nullptr; }
  void RemoveScreenshot();
};

}  // namespace plom
