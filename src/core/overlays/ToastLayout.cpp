#include "ToastLayout.h"

#include "ActiveList.h"
#include "Clock.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double CHECK_SECONDS = 0.5;
// Possible widths of toasts, in canvas units like the next line. The second one leaves space for a close button.
constexpr float WIDTHS[]{340, 240, 180};
constexpr float MARGIN = 12, MIN_DISTANCE = 4, SPACING = 8, STEP = 8;
constexpr int MAP_COST = 1, DISPLAY_COST = 1000;  // for covering one cell
// Divided by the button's pixels, so that covering a small button costs as much as covering a large one.
constexpr float BUTTON_COST = 1e9f;
constexpr float MAX_RATIO_TO_MOVE = 0.5f;  // toasts only move if the new position costs less than half of the old one

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
  const Vector2 minimum = glm::max(a.Minimum, b.Minimum);
  return {minimum, glm::max(minimum, glm::min(a.Maximum, b.Maximum))};
}

float AreaOf(const Rectangle& rectangle) { return rectangle.Size().x * rectangle.Size().y; }

struct ScreenItem {
  Rectangle Area;  // pixels
  int Cost;
};

// Returns the cost of covering a rectangle. It uses a grid of cells, because a map may have thousands of markers.
class CoverageGrid {
 public:
  explicit CoverageGrid(const std::vector<ScreenItem>& items)
      : _columnCount(EndCell(ScreenSize().x) + 2), _costSums(_columnCount * (EndCell(ScreenSize().y) + 2)) {
    // A summed-area table. Only the corners of each item are stored. The first SumUp() turns them into the costs of
    // each cell, the second one into the sums of all cells to the left and below.
    for (const auto& [area, cost] : items) {
      const Cells cells(area);
      At(cells.Left + 1, cells.Bottom + 1) += cost;
      At(cells.Right + 1, cells.Bottom + 1) -= cost;
      At(cells.Left + 1, cells.Top + 1) -= cost;
      At(cells.Right + 1, cells.Top + 1) += cost;
    }
    SumUp();
    SumUp();
  }

  float CostOf(const Rectangle& area) {
    const Cells cells(area);
    return static_cast<float>(At(cells.Right, cells.Top) - At(cells.Left, cells.Top) - At(cells.Right, cells.Bottom) +
                              At(cells.Left, cells.Bottom));
  }

 private:
  static constexpr float CELL = 4;  // pixels
  static std::size_t EndCell(float pixels) { return static_cast<std::size_t>(std::ceil(pixels / CELL)); }

  // The cells on the screen that a rectangle touches. Right and Top are the first cells outside.
  struct Cells {
    explicit Cells(const Rectangle& area) {
      const Vector2 minimum = glm::clamp(area.Minimum, Vector2(0), ScreenSize());
      const Vector2 maximum = glm::clamp(area.Maximum, minimum, ScreenSize());
      Left = static_cast<std::size_t>(minimum.x / CELL);
      Bottom = static_cast<std::size_t>(minimum.y / CELL);
      Right = EndCell(maximum.x);
      Top = EndCell(maximum.y);
    }
    std::size_t Left, Bottom, Right, Top;
  };

  std::int64_t& At(std::size_t column, std::size_t row) { return _costSums[row * _columnCount + column]; }

  void SumUp() {
    for (std::size_t i = 1; i < _costSums.size(); ++i)
      if (i % _columnCount != 0) _costSums[i] += _costSums[i - 1];
    for (std::size_t i = _columnCount; i < _costSums.size(); ++i) _costSums[i] += _costSums[i - _columnCount];
  }

  std::size_t _columnCount;
  std::vector<std::int64_t> _costSums;
};

// Areas of visible images, texts and buttons, except toasts and those behind a full-screen image that takes touches.
class ScreenContent {
 public:
  explicit ScreenContent(const SceneObject& toasts) : _toasts(toasts) {
    std::vector<const Canvas*> canvases;
    for (const Canvas* canvas : ActiveList<Canvas>::All())
      if (canvas->FillsScreen()) canvases.push_back(canvas);
    std::stable_sort(canvases.begin(), canvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->PointerOrder() < b->PointerOrder(); });
    for (const Canvas* canvas : canvases) Add(canvas->Object(), {{}, ScreenSize()}, DISPLAY_COST);
  }

  const std::vector<ScreenItem>& Items() const { return _items; }
  float LargestItemRatio() const { return _largestItemRatio; }  // the largest item's ratio of the screen

 private:
  void Add(const SceneObject& object, const Rectangle& clipArea, int cost) {
    if (&object == &_toasts || !object.IsActive() || object.IsBeingDestroyed()) return;
    if (const auto* canvas = object.Get<Canvas>(); canvas && !canvas->IsEnabled()) return;
    if (const auto* group = object.Get<CanvasGroup>(); group && group->Alpha() <= 0) return;
    if (object.Get<TransformGesture>() && !object.Get<ScrollView>()) cost = MAP_COST;  // a map, which the user can move
    if (object.Get<AvoidedByToasts>()) cost = DISPLAY_COST;
    Rectangle childClipArea = clipArea;
    if (const auto* rect = object.Get<RectTransform>()) {
      const Rectangle fullArea = rect->ScreenRectangle(), area = Intersection(fullArea, clipArea);
      if (const auto* graphic = object.Get<Graphic>(); graphic && IsVisible(*graphic)) AddItem(*graphic, {area, cost});
      if (cost == DISPLAY_COST && object.Get<Selectable>() && AreaOf(area) > 0 && !FillsScreen(fullArea))
        _items.push_back({area, static_cast<int>(BUTTON_COST / std::max(AreaOf(fullArea), 1.0f))});
      if (object.Get<Mask>()) childClipArea = area;
    }
    if (AreaOf(childClipArea) > 0)
      for (const SceneObject* child : object.Children()) Add(*child, childClipArea, cost);
  }

  static bool FillsScreen(const Rectangle& area) { return AreaOf(area) >= 0.98f * ScreenSize().x * ScreenSize().y; }

  static bool IsVisible(const Graphic& graphic) {
    const auto* text = dynamic_cast<const TextGraphic*>(&graphic);
    return graphic.IsEnabled() && graphic.CombinedTint().A > 0 && !(text && text->Text().empty());
  }

  // If an item fills the screen, removes the items behind it, because the user cannot use them.
  void AddItem(const Graphic& graphic, const ScreenItem& item) {
    if (AreaOf(item.Area) <= 0) return;
    const bool fillsScreen = FillsScreen(item.Area);
    if (fillsScreen && !graphic.IsHittable) return;
    _largestItemRatio = std::max(_largestItemRatio, AreaOf(item.Area) / AreaOf({{}, ScreenSize()}));
    fillsScreen ? _items.clear() : _items.push_back(item);
  }

  const SceneObject& _toasts;
  std::vector<ScreenItem> _items;
  float _largestItemRatio = 0;
};

// Places the toasts one below the other, with this width. Returns their total height.
float StackUp(const std::vector<Ref<SceneObject>>& toasts, const Vector2& corner, float width) {
  float height = 0;
  for (const Ref<SceneObject>& toast : toasts) {
    RectTransform& rect = RectOf(*toast);
    if (rect.SizeDelta().x != width) {
      rect.SetSizeDelta({width, rect.SizeDelta().y});
      LayOutNow(*toast);
      rect.SetSizeDelta({width, PreferredSizeOf(*toast).y});
    }
    rect.SetAnchors({0, 1}, {0, 1}).SetPivot({0, 1}).SetAnchoredPosition(corner - Vector2(0, height));
    height += rect.SizeDelta().y + SPACING;
  }
  return height - SPACING;
}

}  // namespace

float ToastLayout::LargestPanelRatio() const { return ScreenContent(Object()).LargestItemRatio(); }

void ToastLayout::OnEndOfFrame() {
  std::vector<Ref<SceneObject>> toasts;
  for (SceneObject* toast : Object().Children())
    if (toast->IsActiveSelf() && !toast->IsBeingDestroyed()) toasts.emplace_back(toast);
  const Canvas* canvas = CanvasOf(Object());
  if (!canvas || toasts.empty()) return _toasts.clear();  // there is nothing to position
  const Rectangle availableArea = RectOf(Object()).ScreenRectangle();
  const double now = CurrentClock().FrameSeconds();
  const bool needsNewPosition =
      _toasts.empty() || availableArea.Size() != std::exchange(_availableSize, availableArea.Size());
  const bool hasSameToasts = toasts == std::exchange(_toasts, toasts);
  if (!needsNewPosition && hasSameToasts && now < _nextCheckAt) return;
  _nextCheckAt = now + CHECK_SECONDS;
  ChoosePosition(availableArea, canvas->ScaleFactor(), needsNewPosition);
}

void ToastLayout::ChoosePosition(const Rectangle& availableArea, float scale, bool needsNewPosition) {
  CoverageGrid coverage(ScreenContent(Object()).Items());
  const Vector2 canvasSize = availableArea.Size() / scale;
  const auto costAt = [&](const Vector2& corner, float width, float height) {
    const Vector2 upperLeft = Vector2(availableArea.Minimum.x, availableArea.Maximum.y) + corner * scale,
                  margin(MIN_DISTANCE * scale);
    return coverage.CostOf(
        {upperLeft - Vector2(0, height * scale) - margin, upperLeft + Vector2(width * scale, 0) + margin});
  };
  float lowestCost = needsNewPosition ? std::numeric_limits<float>::max()
                                      : MAX_RATIO_TO_MOVE * costAt(_stackCorner, _toastWidth,
                                                                   StackUp(_toasts, _stackCorner, _toastWidth));
  Vector2 chosenCorner = _stackCorner;
  float chosenWidth = _toastWidth;
  for (const float maxWidth : WIDTHS) {
    if (lowestCost <= 0) break;
    const float width = std::min(maxWidth, canvasSize.x - 2 * MARGIN), height = StackUp(_toasts, _stackCorner, width);
    for (float top = -MARGIN; lowestCost > 0; top -= STEP) {
      for (const float left : {(canvasSize.x - width) / 2, canvasSize.x - width - MARGIN, MARGIN}) {
        if (const float cost = costAt({left, top}, width, height); cost < lowestCost) {
          lowestCost = cost;
          chosenCorner = {left, top};
          chosenWidth = width;
        }
      }
      if (top - STEP - height < MARGIN - canvasSize.y) break;
    }
  }
  _stackCorner = chosenCorner;
  _toastWidth = chosenWidth;
  StackUp(_toasts, _stackCorner, _toastWidth);
}

}  // namespace plom
