// On a sheet that slides in from an edge: on a tablet it is no wider than rows can be read, in the middle of the width
// that its anchors give it, or at the left where they leave the rest to the scene.
#pragma once

#include <optional>

#include "RectTransform.h"

namespace plom {

inline constexpr float MAX_SHEET_WIDTH = 560;  // canvas units

class SheetWidthLimiter : public Component {
 public:
  void OnEndOfFrame() override;

 private:
  std::optional<std::pair<float, float>> _offsets;  // of its left and right edge, while it is narrower than they say
};

}  // namespace plom
