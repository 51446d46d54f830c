// Limits the width of a sheet on tablets, so that its rows are easy to read. A sheet that is anchored to the right edge
// of its parent is then centred between its anchors. Other sheets stay at their left anchor.
#pragma once

#include <optional>

#include "RectTransform.h"

namespace plom {

inline constexpr float MAX_SHEET_WIDTH = 560;  // canvas units

class SheetWidthLimiter : public Component {
 public:
  void OnEndOfFrame() override;

 private:
  std::optional<std::pair<float, float>> _originalOffsets;  // left and right, before the width was limited
};

}  // namespace plom
