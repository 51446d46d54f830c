#include "SheetWidthLimiter.h"

namespace plom {

void SheetWidthLimiter::OnEndOfFrame() {
  RectTransform& sheet = RectOf(Object());
  const float anchorLeft = sheet.AnchorMin().x, anchorRight = sheet.AnchorMax().x;
  const auto [left, right] = _originalOffsets.value_or(std::pair(sheet.OffsetMin().x, sheet.OffsetMax().x));
  const float excess =
      (anchorRight - anchorLeft) * RectOf(*Object().Parent()).Size().x + right - left - MAX_SHEET_WIDTH;
  if (excess <= 0 && !_originalOffsets) return;
  const float reduction = std::max(excess, 0.0f), leftReduction = anchorRight == 1 ? reduction / 2 : 0;
  _originalOffsets = reduction > 0 ? std::optional(std::pair(left, right)) : std::nullopt;
  const float newLeft = left + leftReduction, newRight = right - reduction + leftReduction;
  if (sheet.OffsetMin().x != newLeft) sheet.SetOffsetMin({newLeft, sheet.OffsetMin().y});
  if (sheet.OffsetMax().x != newRight) sheet.SetOffsetMax({newRight, sheet.OffsetMax().y});
}

}  // namespace plom
