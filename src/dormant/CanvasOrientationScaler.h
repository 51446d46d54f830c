// Scales a canvas by the reference width in portrait orientation, and by the reference height in landscape.
#pragma once

#include "DisplayOrientation.h"
#include "RectTransform.h"

namespace plom {

class CanvasOrientationScaler : public Component {
 public:
  Vector2 ReferenceSize{1080, 1920};
  // 0 scales by the width of ReferenceSize, 1 by the height.
  float PortraitMatchWidthOrHeight = 0;
  float LandscapeMatchWidthOrHeight = 1;

  void OnFirstFrame() override;

 private:
  void ChangeMatching(ScreenOrientation orientation);
};

}  // namespace plom
