// Limits the width of a sheet on tablets, so that its rows are easy to read. The sheet is then in the middle between
// its anchors, or at the left if its anchors do not reach the right edge of the screen.
#pragma once

#include <optional>

#include "RectTransform.h"

namespace plom {

inline constexpr float MAX_SHEET_WIDTH = 560;  // canvas units

class SheetWidthLimiter : public Component {
 public:
  void OnEndOfFrame() override;

 private:
  std::optional<std::pair<float, float>> _originalOffsets;  // left and right, to be restored when the limit ends
};

}  // namespace plom
