/*
 * Computes the sheet's width at the end of each frame from its anchors and original offsets, so
 * that a rotated or resized parent can limit it or release it again.
 */
#include "SheetWidthLimiter.h"

namespace plom {

void SheetWidthLimiter::OnEndOfFrame() {
  RectTransform& sheet = RectOf(Object());
  const float leftAnchor = sheet.AnchorMin().x, rightAnchor = sheet.AnchorMax().x;
  const auto [originalLeftOffset, originalRightOffset] =
      _originalOffsets.value_or(std::pair(sheet.OffsetMin().x, sheet.OffsetMax().x));
  // Uses the original offsets, because the limited ones would hide the excess. With a parent of
  // 1000 units, anchors 0 and 1 and offsets 16 and -16, the excess is 408, and the new offsets are
  // 220 and -220.
  const float excessWidth = (rightAnchor - leftAnchor) * RectOf(*Object().Parent()).Size().x + originalRightOffset -
                            originalLeftOffset - MAX_SHEET_WIDTH;
  if (excessWidth <= 0 && !_originalOffsets) return;
  const float widthReduction = std::max(excessWidth, 0.0f), addedLeftMargin = rightAnchor == 1 ? widthReduction / 2 : 0;
  // Once the sheet fits, the saved offsets are forgotten, and the lines below restore them.
  _originalOffsets =
      widthReduction > 0 ? std::optional(std::pair(originalLeftOffset, originalRightOffset)) : std::nullopt;
  const float limitedLeftOffset = originalLeftOffset + addedLeftMargin,
              limitedRightOffset = originalRightOffset - widthReduction + addedLeftMargin;
  if (sheet.OffsetMin().x != limitedLeftOffset) sheet.SetOffsetMin({limitedLeftOffset, sheet.OffsetMin().y});
  if (sheet.OffsetMax().x != limitedRightOffset) sheet.SetOffsetMax({limitedRightOffset, sheet.OffsetMax().y});
}

}  // namespace plom
