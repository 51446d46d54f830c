/*
 * Keeps a sheet within WIDEST_SHEET at the end of each frame: centred if its right anchor is 1,
 * otherwise at its left anchor. The horizontal offsets are saved while it is limited, and restored
 * once the parent is narrow enough.
 */
#include "SheetWidth.h"

namespace plom {

void SheetWidth::OnEndOfFrame() {
  RectTransform& sheet = RectOf(Object());
  const float from = sheet.AnchorMin().x, to = sheet.AnchorMax().x;
  const float tooWide = (to - from) * RectOf(*Object().Parent()).Size().x - WIDEST_SHEET;
  if (tooWide <= 0 && !_offsets) return;
  if (!_offsets) _offsets.emplace(sheet.OffsetMin().x, sheet.OffsetMax().x);
  auto [left, right] = *_offsets;
  if (tooWide <= 0)
    _offsets.reset();
  else if (to == 1)
    left = tooWide / 2, right = -left;
  else
    left = 0, right = -tooWide;
  if (sheet.OffsetMin().x != left) sheet.SetOffsetMin({left, sheet.OffsetMin().y});
  if (sheet.OffsetMax().x != right) sheet.SetOffsetMax({right, sheet.OffsetMax().y});
}

}  // namespace plom
