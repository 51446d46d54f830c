// Makes the picture of the same object fill the object's rectangle without distortion. Crops it equally on both sides.
#pragma once

#include "Graphics2d.h"

namespace plom {

class CroppedPicture : public Component {
 public:
  void OnEveryFrame() override;

 private:
  std::uint64_t _croppedTexture = 0;  // the number of the texture that was cropped last
  Vector2 _croppedSize{0};            // the size of the rectangle at that time
};

}  // namespace plom
