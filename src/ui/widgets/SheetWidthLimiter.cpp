#include "SheetWidthLimiter.h"

namespace plom {

void SheetWidthLimiter::OnEndOfFrame() {
  RectTransform& sheet = RectOf(Object());
  const float leftAnchor = sheet.AnchorMin().x, rightAnchor = sheet.AnchorMax().x;
  const auto [originalLeft, originalRight] =
      _originalOffsets.value_or(std::pair(sheet.OffsetMin().x, sheet.OffsetMax().x));
  const float excessWidth =
      (rightAnchor - leftAnchor) * RectOf(*Object().Parent()).Size().x + originalRight - originalLeft - MAX_SHEET_WIDTH;
  if (excessWidth <= 0 && !_originalOffsets) return;
  const float widthReduction = std::max(excessWidth, 0.0f), addedLeftMargin = rightAnchor == 1 ? widthReduction / 2 : 0;
  _originalOffsets = widthReduction > 0 ? std::optional(std::pair(originalLeft, originalRight)) : std::nullopt;
  const float newLeft = originalLeft + addedLeftMargin, newRight = originalRight - widthReduction + addedLeftMargin;
  if (sheet.OffsetMin().x != newLeft) sheet.SetOffsetMin({newLeft, sheet.OffsetMin().y});
  if (sheet.OffsetMax().x != newRight) sheet.SetOffsetMax({newRight, sheet.OffsetMax().y});
}

}  // namespace plom
