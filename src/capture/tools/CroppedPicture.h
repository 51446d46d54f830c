// Lets the picture on the same object fill its place: what does not fit is left out on both sides.
#pragma once

#include "Graphics2d.h"

namespace plom {

class CroppedPicture : public Component {
 public:
  void OnEveryFrame() override;

 private:
  std::uint64_t _texture = 0;  // what was cropped last, and for which place
  Vector2 _size{0};
};

}  // namespace plom
