// Crops the picture of its scene object equally on opposite sides, so that it fills the object without distortion.
#pragma once

#include "Graphics2d.h"

namespace plom {

class CroppedPicture : public Component {
 public:
  void OnEveryFrame() override;

 private:
  std::uint64_t _croppedTextureId = 0;  // Texture::UniqueId()
  Vector2 _areaSizeWhenCropped{0};      // size of the scene object when the texture was cropped
};

}  // namespace plom
