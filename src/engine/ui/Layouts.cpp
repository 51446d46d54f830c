/*
 * Computes the sizes and positions of interface objects from their content and the available
 * space. LayOutNow walks through the object tree: it lets each enabled layout place its children,
 * then visits them, and finally fits objects with a ContentFitter to their content. Sizes flow
 * upwards through PreferredSizeOf, which may ask a layout, which in turn asks its own children.
 * Positions flow downwards through PlaceChild. Changes are detected by comparing SubtreeVersion,
 * so values that are already right are not written again.
 */
#include "Layouts.h"

#include "Graphics2d.h"

namespace plom {
namespace {

// Measuring and placing both use this list, so that they agree on which children count.
std::vector<SceneObject*> ChildrenInLayout(const SceneObject& object) {
  std::vector<SceneObject*> children;
  for (SceneObject* child : object.Children()) {
    const auto* layoutElement = child->Get<LayoutElement>();
    if (child->IsActiveSelf() && !child->IsBeingDestroyed() && child->Get<RectTransform>() &&
        !(layoutElement && layoutElement->IsIgnored))
      children.push_back(child);
  }
  return children;
}

// Sets the position and size of a child. The position is relative to the parent's upper left corner, with y downwards.
void PlaceChild(SceneObject& child, const Vector2& position, const Vector2& size) {
  RectTransform& rect = RectOf(child);
  const Vector2 upperLeft(0, 1);
  // Moves from the upper left corner to the pivot: a child of size (100, 40) at (10, 20) with a
  // centred pivot gets the anchored position (60, -40).
  const Vector2 anchoredPosition = Vector2(position.x, -position.y) + size * (rect.Pivot() - upperLeft);
  if (rect.AnchorMin() != upperLeft || rect.AnchorMax() != upperLeft) rect.SetAnchors(upperLeft, upperLeft);
  // As both anchors are the same point, the size delta is the whole size. It is set as a layout
  // size, because PreferredSizeOf and TextRowLayout also need the size from before the layout.
  if (rect.SizeDelta() != size) rect.SetSizeByLayout(size);
  if (rect.AnchoredPosition() != anchoredPosition) rect.SetAnchoredPosition(anchoredPosition);
}

// Returns (0, 0) for the upper left corner, (0.5, 0.5) for the centre and (1, 1) for the lower right corner.
Vector2 AlignmentRatio(TextAlignment alignment) {
  // Relies on the values of TextAlignment counting row by row from the upper left: 5 gives column
  // 2 and row 1, thus (1, 0.5).
  const int index = static_cast<int>(alignment);
  return Vector2(index % 3, index / 3) / 2.0f;
}

}  // namespace

Vector2 PreferredSizeOf(const SceneObject& object) {
  const auto* layoutElement = object.Get<LayoutElement>();
  const auto* layout = object.Get<Layout>();
  const auto* graphic = object.Get<Graphic>();
  const auto* rect = object.Get<RectTransform>();
  // If both lengths are given, the content need not be measured, which could mean visiting a whole
  // subtree.
  const bool hasPreferredSize =
      layoutElement && layoutElement->PreferredSize.x >= 0 && layoutElement->PreferredSize.y >= 0;
  // A layout takes precedence over a graphic on the same object, even on an axis for which it
  // returns a negative length.
  const Vector2 contentSize = hasPreferredSize ? Vector2(-1)
                              : layout         ? layout->PreferredSize()
                              : graphic        ? graphic->PreferredSize()
                                               : Vector2(-1);
  Vector2 preferredSize(0);
  for (int axis = 0; axis < 2; ++axis) {
    const float preferredLength = layoutElement ? layoutElement->PreferredSize[axis] : -1;
    // Each axis is decided separately: a LayoutElement with the preferred size (200, -1) on a text
    // that needs (350, 48) gives (200, 48).
    preferredSize[axis] = preferredLength >= 0     ? preferredLength
                          : contentSize[axis] >= 0 ? contentSize[axis]
                          : rect                   ? rect->SizeBeforeLayout()[axis]
                                                   : 0;
    if (layoutElement) preferredSize[axis] = std::max(preferredSize[axis], layoutElement->MinimumSize[axis]);
  }
  return preferredSize;
}

void LayoutElement::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& layoutElementCopy = static_cast<LayoutElement&>(copy);
  layoutElementCopy.MinimumSize = MinimumSize;
  layoutElementCopy.PreferredSize = PreferredSize;
  layoutElementCopy.FlexibleSize = FlexibleSize;
  layoutElementCopy.IsIgnored = IsIgnored;
}

// Adds the lengths along the list and takes the largest across it. In a vertical list with spacing
// 10 and no padding, children of (80, 30) and (120, 50) give (120, 90).
Vector2 ListLayout::PreferredSize() const {
  const int mainAxis = IsVertical ? 1 : 0, crossAxis = 1 - mainAxis;
  Vector2 contentSize(0);
  const auto children = ChildrenInLayout(Object());
  for (const SceneObject* child : children) {
    const Vector2 preferredSize = PreferredSizeOf(*child);
    contentSize[mainAxis] += preferredSize[mainAxis];
    contentSize[crossAxis] = std::max(contentSize[crossAxis], preferredSize[crossAxis]);
  }
  // Without the check, size() - 1 would wrap around to a huge number for an empty list.
  if (!children.empty()) contentSize[mainAxis] += Spacing * static_cast<float>(children.size() - 1);
  return contentSize + InnerPadding.Total();
}

// Works in two passes: the first one measures all children, the second one shares out the surplus
// or shortage, which is only known then, and places them. The object needs a RectTransform, which
// LayOutNow checks before the call.
void ListLayout::PlaceChildren() const {
  const int mainAxis = IsVertical ? 1 : 0, crossAxis = 1 - mainAxis;
  const bool controlsAxis[2]{ControlsWidth, ControlsHeight}, expandsAxis[2]{ExpandsWidth, ExpandsHeight};
  const auto children = ChildrenInLayout(Object());
  const Vector2 availableSize = Object().Get<RectTransform>()->Size() - InnerPadding.Total();

  std::vector<Vector2> childSizes;
  const float totalSpacing = children.empty() ? 0 : Spacing * static_cast<float>(children.size() - 1);
  float usedLength = totalSpacing;
  float totalFlexibility = 0;
  const auto flexibilityOf = [&](const SceneObject& child) {
    const auto* layoutElement = child.Get<LayoutElement>();
    // An expanding list gives each child a weight of at least 1. Otherwise, a child without a
    // positive FlexibleSize has weight 0 and does not grow.
    return std::max(layoutElement ? layoutElement->FlexibleSize[mainAxis] : 0, expandsAxis[mainAxis] ? 1.0f : 0.0f);
  };
  for (SceneObject* child : children) {
    const Vector2 currentChildSize = RectOf(*child).Size();
    // Sets the child's width before its preferred height is calculated, because a text's height depends on its width.
    if (controlsAxis[crossAxis] && crossAxis == 0 && currentChildSize.x != availableSize.x)
      PlaceChild(*child, Vector2(0), {availableSize.x, currentChildSize.y});
    const Vector2 preferredChildSize = PreferredSizeOf(*child);
    Vector2 childSize;
    childSize[mainAxis] = controlsAxis[mainAxis] ? preferredChildSize[mainAxis] : currentChildSize[mainAxis];
    childSize[crossAxis] = controlsAxis[crossAxis] ? availableSize[crossAxis] : currentChildSize[crossAxis];
    childSizes.push_back(childSize);
    usedLength += childSize[mainAxis];
    totalFlexibility += flexibilityOf(*child);
  }
  const float remainingLength = availableSize[mainAxis] - usedLength;
  const Vector2 alignmentRatio = AlignmentRatio(ChildAlignment);
  // Alignment along the list only matters if no child takes the remaining space. If the children
  // are too long, they start at the padding.
  float childOffset = totalFlexibility > 0 ? 0 : std::max(remainingLength, 0.0f) * alignmentRatio[mainAxis];
  for (std::size_t i = 0; i < children.size(); ++i) {
    // Adds a share by weight: with 200 units left, two children of length 50 with the weights 1
    // and 3 become 100 and 200 long.
    if (totalFlexibility > 0 && remainingLength > 0)
      childSizes[i][mainAxis] += remainingLength * flexibilityOf(*children[i]) / totalFlexibility;
    // Shrinks all children by the same factor, while the spacing keeps its size. With 100 units
    // available, a spacing of 10 and lengths of 60 and 120, the factor is 90 / 180, which gives 30
    // and 60. The last condition prevents a division by zero if all lengths are 0.
    if (remainingLength < 0 && controlsAxis[mainAxis] && usedLength > totalSpacing)
      childSizes[i][mainAxis] *= std::max(0.0f, (availableSize[mainAxis] - totalSpacing) / (usedLength - totalSpacing));
    Vector2 childPosition(InnerPadding.Left, InnerPadding.Top);
    childPosition[mainAxis] += childOffset;
    childPosition[crossAxis] += (availableSize[crossAxis] - childSizes[i][crossAxis]) * alignmentRatio[crossAxis];
    PlaceChild(*children[i], childPosition, childSizes[i]);
    childOffset += childSizes[i][mainAxis] + Spacing;
  }
}

// Layout has no CopyTo of its own, so its padding and alignment are copied here, as in GridLayout.
// A new setting must be added here, too, or copies keep its default.
void ListLayout::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& layoutCopy = static_cast<ListLayout&>(copy);
  layoutCopy.InnerPadding = InnerPadding;
  layoutCopy.ChildAlignment = ChildAlignment;
  layoutCopy.IsVertical = IsVertical;
  layoutCopy.Spacing = Spacing;
  layoutCopy.ControlsWidth = ControlsWidth;
  layoutCopy.ControlsHeight = ControlsHeight;
  layoutCopy.ExpandsWidth = ExpandsWidth;
  layoutCopy.ExpandsHeight = ExpandsHeight;
}

int GridLayout::ColumnCountFor(float width) const {
  if (Columns > 0) return Columns;
  // One spacing is added because n cells have only n - 1 gaps: cells of 100 with spacing 10 fit
  // three times into 320, as 330 / 110 = 3. The small tolerance keeps rounding errors from losing
  // a column. The result is at least 1, because callers divide by it.
  return std::max(1, static_cast<int>((width - InnerPadding.Total().x + Spacing.x + 0.01f) / (CellSize.x + Spacing.x)));
}

Vector2 GridLayout::PreferredSize() const {
  const auto childCount = static_cast<int>(ChildrenInLayout(Object()).size());
  // The number of rows depends on the current width, so the width must be set before the preferred
  // height is right.
  const int columnCount = ColumnCountFor(Object().Get<RectTransform>()->Size().x);
  // Rounds up: 7 children in 3 columns need (7 + 2) / 3 = 3 rows.
  const int rowCount = (childCount + columnCount - 1) / columnCount;
  return Vector2(std::min(columnCount, childCount), rowCount) * (CellSize + Spacing) -
         (childCount > 0 ? Spacing : Vector2(0)) + InnerPadding.Total();
}

void GridLayout::PlaceChildren() const {
  const Vector2 gridSize = Object().Get<RectTransform>()->Size();
  const int columnCount = ColumnCountFor(gridSize.x);
  const auto children = ChildrenInLayout(Object());
  Vector2 cellSize = CellSize;
  if (StretchesCells)
    cellSize.x = (gridSize.x - InnerPadding.Total().x + Spacing.x) / static_cast<float>(columnCount) - Spacing.x;
  // If there are fewer children than columns, only the used columns are aligned, as one block. An
  // incomplete last row still starts in the first column.
  const int usedColumnCount = std::min(columnCount, static_cast<int>(children.size()));
  const float usedWidth = static_cast<float>(usedColumnCount) * (cellSize.x + Spacing.x) - Spacing.x;
  const float firstColumnX =
      InnerPadding.Left + (gridSize.x - InnerPadding.Total().x - usedWidth) * AlignmentRatio(ChildAlignment).x;
  // Fills row by row: with 3 columns, the child with index 4 gets column 1 and row 1. Rows start
  // at the top padding; the vertical alignment is not used.
  for (int i = 0; i < static_cast<int>(children.size()); ++i)
    PlaceChild(
        *children[static_cast<std::size_t>(i)],
        Vector2(firstColumnX, InnerPadding.Top) + Vector2(i % columnCount, i / columnCount) * (cellSize + Spacing),
        cellSize);
}

void GridLayout::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& layoutCopy = static_cast<GridLayout&>(copy);
  layoutCopy.InnerPadding = InnerPadding;
  layoutCopy.ChildAlignment = ChildAlignment;
  layoutCopy.CellSize = CellSize;
  layoutCopy.Spacing = Spacing;
  layoutCopy.Columns = Columns;
  layoutCopy.StretchesCells = StretchesCells;
}

Vector2 TextRowLayout::PreferredSize() const {
  // For a text stretched between both edges, the size delta is minus the sum of its margins: -16
  // means 16 units. A text height of 48 then needs a row of 64.
  const float textMargins = -RectOf(Text->Object()).SizeDelta().y;
  // The width of -1 makes PreferredSizeOf fall back to the size before the layout. Using the
  // original height as the minimum, not the current one, lets the row shrink again when its text
  // gets shorter.
  return {-1, std::max(RectOf(Object()).SizeBeforeLayout().y, Text->PreferredSize().y + textMargins)};
}

void TextRowLayout::CopyTo(Component& copy, const CopyMap& map) const {
  Layout::CopyTo(copy, map);
  static_cast<TextRowLayout&>(copy).Text = map.Find(Text);
}

void ContentFitter::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<ContentFitter&>(copy).FitsWidth = FitsWidth;
  static_cast<ContentFitter&>(copy).FitsHeight = FitsHeight;
}

// First, layouts set the sizes of their children, from parents to children. Then ContentFitters adapt sizes to the
// content, from children to parents. If anything has changed, a second pass corrects sizes that depend on each other.
void LayOutNow(SceneObject& object) {
  const std::function<void(SceneObject&)> layOut = [&](SceneObject& node) {
    if (!node.IsActiveSelf() || node.IsBeingDestroyed()) return;
    const auto* layout = node.Get<Layout>();
    const bool hasEnabledLayout = layout && layout->IsEnabled() && node.Get<RectTransform>();
    if (hasEnabledLayout) layout->PlaceChildren();
    // Read after PlaceChildren, so that the later comparison only reacts to changes by the
    // children or the fitter.
    const std::uint32_t versionBeforeChildren = node.SubtreeVersion();
    for (SceneObject* child : std::vector(node.Children())) layOut(*child);
    const auto* fitter = node.Get<ContentFitter>();
    if (!fitter || !fitter->IsEnabled()) return;
    RectTransform& rect = RectOf(node);
    const Vector2 preferredSize = PreferredSizeOf(node);
    // The part of the size that comes from stretched anchors. If it is 300 and the preferred width
    // is 200, the size delta must be -100.
    const Vector2 sizeFromAnchors = rect.Size() - rect.SizeDelta();
    const Vector2 sizeDelta(fitter->FitsWidth ? preferredSize.x - sizeFromAnchors.x : rect.SizeDelta().x,
                            fitter->FitsHeight ? preferredSize.y - sizeFromAnchors.y : rect.SizeDelta().y);
    if (sizeDelta != rect.SizeDelta()) rect.SetSizeByLayout(sizeDelta);
    // The children were placed for the old sizes, so they are placed again if the fitter or a
    // descendant has changed something.
    if (hasEnabledLayout && node.SubtreeVersion() != versionBeforeChildren) layout->PlaceChildren();
  };
  const std::uint32_t versionBeforeLayout = object.SubtreeVersion();
  layOut(object);
  // There are at most two passes, so sizes that keep influencing each other cannot cause an
  // endless loop.
  if (object.SubtreeVersion() != versionBeforeLayout) layOut(object);
}

}  // namespace plom
