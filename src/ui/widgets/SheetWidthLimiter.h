// Limits the width of a sheet to MAX_SHEET_WIDTH, so that its rows are easy to read on tablets. If the sheet is
// anchored to the right edge of its parent, centres the sheet between its anchors. Otherwise, the sheet stays at its
// left anchor.
#pragma once

#include <optional>

#include "RectTransform.h"

namespace plom {

inline constexpr float MAX_SHEET_WIDTH = 560;  // canvas units

class SheetWidthLimiter : public Component {
 public:
  void OnEndOfFrame() override;

 private:
  std::optional<std::pair<float, float>> _originalOffsets;  // left and right offset before the width was limited
};

}  // namespace plom
