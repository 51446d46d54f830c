#include "SheetWidthLimiter.h"

namespace plom {

void SheetWidthLimiter::OnEndOfFrame() {
  RectTransform& sheet = RectOf(Object());
  const float from = sheet.AnchorMin().x, to = sheet.AnchorMax().x;
  const auto [left, right] = _offsets.value_or(std::pair(sheet.OffsetMin().x, sheet.OffsetMax().x));
  const float tooWide = (to - from) * RectOf(*Object().Parent()).Size().x + right - left - MAX_SHEET_WIDTH;
  if (tooWide <= 0 && !_offsets) return;
  const float cut = std::max(tooWide, 0.0f), atTheLeft = to == 1 ? cut / 2 : 0;
  _offsets = cut > 0 ? std::optional(std::pair(left, right)) : std::nullopt;
  const float newLeft = left + atTheLeft, newRight = right - cut + atTheLeft;
  if (sheet.OffsetMin().x != newLeft) sheet.SetOffsetMin({newLeft, sheet.OffsetMin().y});
  if (sheet.OffsetMax().x != newRight) sheet.SetOffsetMax({newRight, sheet.OffsetMax().y});
}

}  // namespace plom
