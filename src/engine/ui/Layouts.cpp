#include "Layouts.h"

#include "Graphics2d.h"

namespace plom {
namespace {

std::vector<SceneObject*> ChildrenInLayout(const SceneObject& object) {
  std::vector<SceneObject*> children;
  for (SceneObject* child : object.Children()) {
    const auto* element = child->Get<LayoutElement>();
    if (child->IsActiveSelf() && !child->IsBeingDestroyed() && child->Get<RectTransform>() &&
        !(element && element->IsIgnored))
      children.push_back(child);
  }
  return children;
}

// Sets the position and size of a child. The position is relative to the parent's upper left corner, with y downwards.
void PlaceChild(SceneObject& child, const Vector2& position, const Vector2& size) {
  RectTransform& rect = RectOf(child);
  const Vector2 upperLeft(0, 1);
  const Vector2 anchoredPosition = Vector2(position.x, -position.y) + size * (rect.Pivot() - upperLeft);
  if (rect.AnchorMin() != upperLeft || rect.AnchorMax() != upperLeft) rect.SetAnchors(upperLeft, upperLeft);
  if (rect.SizeDelta() != size) rect.SetSizeByLayout(size);
  if (rect.AnchoredPosition() != anchoredPosition) rect.SetAnchoredPosition(anchoredPosition);
}

// Returns (0, 0) for the upper left corner, (0.5, 0.5) for the centre and (1, 1) for the lower right corner.
Vector2 AlignmentRatio(TextAlignment alignment) {
  const int index = static_cast<int>(alignment);
  return Vector2(index % 3, index / 3) / 2.0f;
}

}  // namespace

Vector2 PreferredSizeOf(const SceneObject& object) {
  const auto* element = object.Get<LayoutElement>();
  const auto* layout = object.Get<Layout>();
  const auto* graphic = object.Get<Graphic>();
  const auto* rect = object.Get<RectTransform>();
  const bool hasPreferredSize = element && element->PreferredSize.x >= 0 && element->PreferredSize.y >= 0;
  const Vector2 contentSize = hasPreferredSize ? Vector2(-1)
                              : layout         ? layout->PreferredSize()
                              : graphic        ? graphic->PreferredSize()
                                               : Vector2(-1);
  Vector2 size(0);
  for (int axis = 0; axis < 2; ++axis) {
    const float preferredLength = element ? element->PreferredSize[axis] : -1;
    size[axis] = preferredLength >= 0     ? preferredLength
                 : contentSize[axis] >= 0 ? contentSize[axis]
                 : rect                   ? rect->SizeBeforeLayout()[axis]
                                          : 0;
    if (element) size[axis] = std::max(size[axis], element->MinimumSize[axis]);
  }
  return size;
}

void LayoutElement::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& element = static_cast<LayoutElement&>(copy);
  element.MinimumSize = MinimumSize;
  element.PreferredSize = PreferredSize;
  element.FlexibleSize = FlexibleSize;
  element.IsIgnored = IsIgnored;
}

Vector2 ListLayout::PreferredSize() const {
  const int mainAxis = IsVertical ? 1 : 0, crossAxis = 1 - mainAxis;
  Vector2 size(0);
  const auto children = ChildrenInLayout(Object());
  for (const SceneObject* child : children) {
    const Vector2 preferredSize = PreferredSizeOf(*child);
    size[mainAxis] += preferredSize[mainAxis];
    size[crossAxis] = std::max(size[crossAxis], preferredSize[crossAxis]);
  }
  if (!children.empty()) size[mainAxis] += Spacing * static_cast<float>(children.size() - 1);
  return size + InnerPadding.Total();
}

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
    const auto* element = child.Get<LayoutElement>();
    return std::max(element ? element->FlexibleSize[mainAxis] : 0, expandsAxis[mainAxis] ? 1.0f : 0.0f);
  };
  for (SceneObject* child : children) {
    const Vector2 currentSize = RectOf(*child).Size();
    // Sets the child's width before its preferred height is calculated, because a text's height depends on its width.
    if (controlsAxis[crossAxis] && crossAxis == 0 && currentSize.x != availableSize.x)
      PlaceChild(*child, Vector2(0), {availableSize.x, currentSize.y});
    const Vector2 preferredSize = PreferredSizeOf(*child);
    Vector2 childSize;
    childSize[mainAxis] = controlsAxis[mainAxis] ? preferredSize[mainAxis] : currentSize[mainAxis];
    childSize[crossAxis] = controlsAxis[crossAxis] ? availableSize[crossAxis] : currentSize[crossAxis];
    childSizes.push_back(childSize);
    usedLength += childSize[mainAxis];
    totalFlexibility += flexibilityOf(*child);
  }
  const float remainingLength = availableSize[mainAxis] - usedLength;
  const Vector2 alignment = AlignmentRatio(ChildAlignment);
  float childOffset = totalFlexibility > 0 ? 0 : std::max(remainingLength, 0.0f) * alignment[mainAxis];
  for (std::size_t i = 0; i < children.size(); ++i) {
    if (totalFlexibility > 0 && remainingLength > 0)
      childSizes[i][mainAxis] += remainingLength * flexibilityOf(*children[i]) / totalFlexibility;
    if (remainingLength < 0 && controlsAxis[mainAxis] && usedLength > totalSpacing)
      childSizes[i][mainAxis] *= std::max(0.0f, (availableSize[mainAxis] - totalSpacing) / (usedLength - totalSpacing));
    Vector2 position(InnerPadding.Left, InnerPadding.Top);
    position[mainAxis] += childOffset;
    position[crossAxis] += (availableSize[crossAxis] - childSizes[i][crossAxis]) * alignment[crossAxis];
    PlaceChild(*children[i], position, childSizes[i]);
    childOffset += childSizes[i][mainAxis] + Spacing;
  }
}

void ListLayout::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& list = static_cast<ListLayout&>(copy);
  list.InnerPadding = InnerPadding;
  list.ChildAlignment = ChildAlignment;
  list.IsVertical = IsVertical;
  list.Spacing = Spacing;
  list.ControlsWidth = ControlsWidth;
  list.ControlsHeight = ControlsHeight;
  list.ExpandsWidth = ExpandsWidth;
  list.ExpandsHeight = ExpandsHeight;
}

int GridLayout::ColumnCountFor(float width) const {
  if (Columns > 0) return Columns;
  return std::max(1, static_cast<int>((width - InnerPadding.Total().x + Spacing.x + 0.01f) / (CellSize.x + Spacing.x)));
}

Vector2 GridLayout::PreferredSize() const {
  const auto childCount = static_cast<int>(ChildrenInLayout(Object()).size());
  const int columnCount = ColumnCountFor(Object().Get<RectTransform>()->Size().x);
  const int rowCount = (childCount + columnCount - 1) / columnCount;
  return Vector2(std::min(columnCount, childCount), rowCount) * (CellSize + Spacing) -
         (childCount > 0 ? Spacing : Vector2(0)) + InnerPadding.Total();
}

void GridLayout::PlaceChildren() const {
  const Vector2 size = Object().Get<RectTransform>()->Size();
  const int columnCount = ColumnCountFor(size.x);
  const auto children = ChildrenInLayout(Object());
  Vector2 cellSize = CellSize;
  if (StretchesCells)
    cellSize.x = (size.x - InnerPadding.Total().x + Spacing.x) / static_cast<float>(columnCount) - Spacing.x;
  const int usedColumnCount = std::min(columnCount, static_cast<int>(children.size()));
  const float usedWidth = static_cast<float>(usedColumnCount) * (cellSize.x + Spacing.x) - Spacing.x;
  const float firstColumnX =
      InnerPadding.Left + (size.x - InnerPadding.Total().x - usedWidth) * AlignmentRatio(ChildAlignment).x;
  for (int i = 0; i < static_cast<int>(children.size()); ++i)
    PlaceChild(
        *children[static_cast<std::size_t>(i)],
        Vector2(firstColumnX, InnerPadding.Top) + Vector2(i % columnCount, i / columnCount) * (cellSize + Spacing),
        cellSize);
}

void GridLayout::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& grid = static_cast<GridLayout&>(copy);
  grid.InnerPadding = InnerPadding;
  grid.ChildAlignment = ChildAlignment;
  grid.CellSize = CellSize;
  grid.Spacing = Spacing;
  grid.Columns = Columns;
  grid.StretchesCells = StretchesCells;
}

Vector2 TextRowLayout::PreferredSize() const {
  const float textMargins = -RectOf(Text->Object()).SizeDelta().y;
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
    const bool hasLayout = layout && layout->IsEnabled() && node.Get<RectTransform>();
    if (hasLayout) layout->PlaceChildren();
    const std::uint32_t versionBefore = node.SubtreeVersion();
    for (SceneObject* child : std::vector(node.Children())) layOut(*child);
    const auto* fitter = node.Get<ContentFitter>();
    if (!fitter || !fitter->IsEnabled()) return;
    RectTransform& rect = RectOf(node);
    const Vector2 preferredSize = PreferredSizeOf(node);
    const Vector2 sizeFromAnchors = rect.Size() - rect.SizeDelta();
    const Vector2 sizeDelta(fitter->FitsWidth ? preferredSize.x - sizeFromAnchors.x : rect.SizeDelta().x,
                            fitter->FitsHeight ? preferredSize.y - sizeFromAnchors.y : rect.SizeDelta().y);
    if (sizeDelta != rect.SizeDelta()) rect.SetSizeByLayout(sizeDelta);
    if (hasLayout && node.SubtreeVersion() != versionBefore) layout->PlaceChildren();
  };
  const std::uint32_t versionBefore = object.SubtreeVersion();
  layOut(object);
  if (object.SubtreeVersion() != versionBefore) layOut(object);
}

}  // namespace plom
