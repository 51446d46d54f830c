#include "ToastLayout.h"

#include "ActiveList.h"
#include "Clock.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double POSITION_CHECK_INTERVAL_SECONDS = 0.5;
// Canvas units. The widths are tried in this order. On a narrow screen, 240 leaves space for a close button.
constexpr float TOAST_WIDTHS[]{340, 240, 180};
constexpr float TOAST_MARGIN = 12, MIN_ITEM_DISTANCE = 4, TOAST_SPACING = 8, SEARCH_STEP = 8;
constexpr int MAP_COVERING_COST = 1, GRAPHIC_COVERING_COST = 1000;  // for covering one cell of CoverageGrid
// The cost of one cell of a button is this value, divided by the button's area in pixels. So covering a small button
// costs as much as covering a large one.
constexpr float BUTTON_COVERING_COST = 1e9f;
constexpr float NO_POSITION_COST = std::numeric_limits<float>::max();  // until a position is chosen
constexpr float MAX_COST_RATIO = 0.5f;  // toasts only move if the new position costs less than half of the old one

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
  const Vector2 minimum = glm::max(a.Minimum, b.Minimum);
  return {minimum, glm::max(minimum, glm::min(a.Maximum, b.Maximum))};
}

float AreaOf(const Rectangle& rectangle) { return rectangle.Size().x * rectangle.Size().y; }

struct ScreenItem {
  Rectangle Area;  // pixels
  int CostPerCell;
};

// Computes how much it costs if toasts cover a rectangle of the screen. Uses a grid of cells, because a map may have
// thousands of markers.
class CoverageGrid {
 public:
  explicit CoverageGrid(const std::vector<ScreenItem>& items)
      : _columnCount(CellCount(ScreenSize().x) + 2), _costSums(_columnCount * (CellCount(ScreenSize().y) + 2)) {
    // Builds a summed-area table in three steps. The loop only marks the corners of each item with its cost. From these
    // marks, the first ComputePrefixSums() computes the cost of each cell. From these costs, the second one computes
    // the total cost of all cells between the lower left corner and each cell.
    for (const auto& [area, cost] : items) {
      const CellRange cellRange(area);
      CostSumAt(cellRange.Left + 1, cellRange.Bottom + 1) += cost;
      CostSumAt(cellRange.Right + 1, cellRange.Bottom + 1) -= cost;
      CostSumAt(cellRange.Left + 1, cellRange.Top + 1) -= cost;
      CostSumAt(cellRange.Right + 1, cellRange.Top + 1) += cost;
    }
    ComputePrefixSums();
    ComputePrefixSums();
  }

  float CostOfCovering(const Rectangle& area) {
    const CellRange cellRange(area);
    return static_cast<float>(CostSumAt(cellRange.Right, cellRange.Top) - CostSumAt(cellRange.Left, cellRange.Top) -
                              CostSumAt(cellRange.Right, cellRange.Bottom) +
                              CostSumAt(cellRange.Left, cellRange.Bottom));
  }

 private:
  static constexpr float CELL_SIZE = 4;  // pixels
  static std::size_t CellCount(float pixels) { return static_cast<std::size_t>(std::ceil(pixels / CELL_SIZE)); }

  // The cells on the screen that a rectangle touches. Right and Top are one more than the last column and row.
  struct CellRange {
    explicit CellRange(const Rectangle& area) {
      const Vector2 lowerLeft = glm::clamp(area.Minimum, Vector2(0), ScreenSize());
      const Vector2 upperRight = glm::clamp(area.Maximum, lowerLeft, ScreenSize());
      Left = static_cast<std::size_t>(lowerLeft.x / CELL_SIZE);
      Bottom = static_cast<std::size_t>(lowerLeft.y / CELL_SIZE);
      Right = CellCount(upperRight.x);
      Top = CellCount(upperRight.y);
    }
    std::size_t Left, Bottom, Right, Top;
  };

  std::int64_t& CostSumAt(std::size_t column, std::size_t row) { return _costSums[row * _columnCount + column]; }

  void ComputePrefixSums() {
    for (std::size_t i = 1; i < _costSums.size(); ++i)
      if (i % _columnCount != 0) _costSums[i] += _costSums[i - 1];
    for (std::size_t i = _columnCount; i < _costSums.size(); ++i) _costSums[i] += _costSums[i - _columnCount];
  }

  std::size_t _columnCount;
  std::vector<std::int64_t> _costSums;
};

// Collects the areas of all visible images, texts and buttons. Leaves out the toasts, full-screen images, and items
// behind a full-screen image that takes touches.
class ScreenContent {
 public:
  explicit ScreenContent(const SceneObject& toastParent) : _toastParent(toastParent) {
    std::vector<const Canvas*> canvases;
    for (const Canvas* canvas : ActiveList<Canvas>::All())
      if (canvas->FillsScreen()) canvases.push_back(canvas);
    std::stable_sort(canvases.begin(), canvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->PointerOrder() < b->PointerOrder(); });
    for (const Canvas* canvas : canvases) AddObject(canvas->Object(), {{}, ScreenSize()}, GRAPHIC_COVERING_COST);
  }

  const std::vector<ScreenItem>& Items() const { return _items; }
  // Returns how much of the screen the largest item covers: 0 to 1. Full-screen images that take touches count, too.
  float ScreenRatioOfLargestItem() const { return _largestItemScreenRatio; }

 private:
  void AddObject(const SceneObject& object, const Rectangle& clipArea, int cost) {
    if (&object == &_toastParent || !object.IsActive() || object.IsBeingDestroyed()) return;
    if (const auto* canvas = object.Get<Canvas>(); canvas && !canvas->IsEnabled()) return;
    if (const auto* canvasGroup = object.Get<CanvasGroup>(); canvasGroup && canvasGroup->Alpha() <= 0) return;
    if (object.Get<TransformGesture>() && !object.Get<ScrollView>())
      cost = MAP_COVERING_COST;  // a map, which the user can move
    if (object.Get<AvoidedByToasts>()) cost = GRAPHIC_COVERING_COST;
    Rectangle childClipArea = clipArea;
    if (const auto* rect = object.Get<RectTransform>()) {
      const Rectangle fullArea = rect->ScreenRectangle(), visibleArea = Intersection(fullArea, clipArea);
      if (const auto* graphic = object.Get<Graphic>(); graphic && IsVisible(*graphic))
        AddItem(*graphic, {visibleArea, cost});
      if (cost == GRAPHIC_COVERING_COST && object.Get<Selectable>() && AreaOf(visibleArea) > 0 &&
          !FillsScreen(fullArea))
        _items.push_back({visibleArea, static_cast<int>(BUTTON_COVERING_COST / std::max(AreaOf(fullArea), 1.0f))});
      if (object.Get<Mask>()) childClipArea = visibleArea;
    }
    if (AreaOf(childClipArea) > 0)
      for (const SceneObject* child : object.Children()) AddObject(*child, childClipArea, cost);
  }

  static bool FillsScreen(const Rectangle& area) { return AreaOf(area) >= 0.98f * ScreenSize().x * ScreenSize().y; }

  static bool IsVisible(const Graphic& graphic) {
    const auto* textGraphic = dynamic_cast<const TextGraphic*>(&graphic);
    return graphic.IsEnabled() && graphic.CombinedTint().A > 0 && !(textGraphic && textGraphic->Text().empty());
  }

  // Adds an item, unless it fills the screen. A full-screen item that takes touches removes all items behind it,
  // because the user cannot use them.
  void AddItem(const Graphic& graphic, const ScreenItem& item) {
    if (AreaOf(item.Area) <= 0) return;
    const bool fillsScreen = FillsScreen(item.Area);
    if (fillsScreen && !graphic.IsHittable) return;
    _largestItemScreenRatio = std::max(_largestItemScreenRatio, AreaOf(item.Area) / AreaOf({{}, ScreenSize()}));
    fillsScreen ? _items.clear() : _items.push_back(item);
  }

  const SceneObject& _toastParent;
  std::vector<ScreenItem> _items;
  float _largestItemScreenRatio = 0;
};

// Positions the toasts one below the other, with this width. Returns their total height.
float StackToasts(const std::vector<Ref<SceneObject>>& toasts, const Vector2& corner, float width) {
  float stackHeight = 0;
  for (const Ref<SceneObject>& toast : toasts) {
    RectTransform& rect = RectOf(*toast);
    if (rect.SizeDelta().x != width) {
      rect.SetSizeDelta({width, rect.SizeDelta().y});
      LayOutNow(*toast);
      rect.SetSizeDelta({width, PreferredSizeOf(*toast).y});
    }
    rect.SetAnchors({0, 1}, {0, 1}).SetPivot({0, 1}).SetAnchoredPosition(corner - Vector2(0, stackHeight));
    stackHeight += rect.SizeDelta().y + TOAST_SPACING;
  }
  return stackHeight - TOAST_SPACING;
}

}  // namespace

float ToastLayout::ScreenRatioOfLargestPanel() const { return ScreenContent(Object()).ScreenRatioOfLargestItem(); }

void ToastLayout::OnEndOfFrame() {
  std::vector<Ref<SceneObject>> toasts;
  for (SceneObject* toast : Object().Children())
    if (toast->IsActiveSelf() && !toast->IsBeingDestroyed()) toasts.emplace_back(toast);
  const Canvas* canvas = CanvasOf(Object());
  if (!canvas || toasts.empty()) return _toasts.clear();  // there is nothing to position
  const Rectangle availableArea = RectOf(Object()).ScreenRectangle();
  const double now = CurrentClock().FrameStartedAt();
  const bool needsNewPosition =
      _toasts.empty() || availableArea.Size() != std::exchange(_availableAreaSize, availableArea.Size());
  const bool hasSameToasts = toasts == std::exchange(_toasts, toasts);
  if (!needsNewPosition && hasSameToasts && now < _nextPositionCheckAt) return;
  _nextPositionCheckAt = now + POSITION_CHECK_INTERVAL_SECONDS;
  ChoosePosition(availableArea, canvas->ScaleFactor(), needsNewPosition);
}

void ToastLayout::ChoosePosition(const Rectangle& availableArea, float pixelsPerUnit, bool needsNewPosition) {
  CoverageGrid coverageGrid(ScreenContent(Object()).Items());
  const Vector2 canvasSize = availableArea.Size() / pixelsPerUnit;
  const auto coveringCostAt = [&](const Vector2& corner, float width, float height) {
    const Vector2 upperLeft = Vector2(availableArea.Minimum.x, availableArea.Maximum.y) + corner * pixelsPerUnit,
                  margin(MIN_ITEM_DISTANCE * pixelsPerUnit);
    return coverageGrid.CostOfCovering({upperLeft - Vector2(0, height * pixelsPerUnit) - margin,
                                        upperLeft + Vector2(width * pixelsPerUnit, 0) + margin});
  };
  const auto fitsOnScreen = [&](float stackTop, float stackHeight) {
    return stackTop - stackHeight >= TOAST_MARGIN - canvasSize.y;
  };
  float lowestCost = NO_POSITION_COST;
  if (!needsNewPosition) {
    const float stackHeight = StackToasts(_toasts, _stackCorner, _toastWidth);
    if (fitsOnScreen(_stackCorner.y, stackHeight))  // false if there is a new toast, but no space below the others
      lowestCost = MAX_COST_RATIO * coveringCostAt(_stackCorner, _toastWidth, stackHeight);
  }
  Vector2 chosenCorner = _stackCorner;
  float chosenWidth = _toastWidth;
  for (const float maxWidth : TOAST_WIDTHS) {
    if (lowestCost <= 0) break;
    const float stackWidth = std::min(maxWidth, canvasSize.x - 2 * TOAST_MARGIN),
                stackHeight = StackToasts(_toasts, _stackCorner, stackWidth);
    for (float stackTop = -TOAST_MARGIN; lowestCost > 0; stackTop -= SEARCH_STEP) {
      // If there is no position where the toasts fit, they stay at the first one: at the top, as wide as possible.
      if (!fitsOnScreen(stackTop, stackHeight) && lowestCost < NO_POSITION_COST) break;
      for (const float stackLeft :
           {(canvasSize.x - stackWidth) / 2, canvasSize.x - stackWidth - TOAST_MARGIN, TOAST_MARGIN}) {
        if (const float cost = coveringCostAt({stackLeft, stackTop}, stackWidth, stackHeight); cost < lowestCost) {
          lowestCost = cost;
          chosenCorner = {stackLeft, stackTop};
          chosenWidth = stackWidth;
        }
      }
    }
  }
  _stackCorner = chosenCorner;
  _toastWidth = chosenWidth;
  StackToasts(_toasts, _stackCorner, _toastWidth);
}

}  // namespace plom
