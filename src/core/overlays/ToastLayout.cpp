#include "ToastLayout.h"

#include "ActiveList.h"
#include "Clock.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double LOOK_SECONDS = 0.5;
constexpr float WIDTHS[]{340, 240, 180};  // canvas units, as all below; the second leaves room for a way out
constexpr float MARGIN = 12, DISTANCE = 4, SPACING = 8, STEP = 8;
constexpr int MAP = 1, DISPLAY = 1000;  // what to cover a cell of it costs
constexpr float BUTTON = 1e9f;          // the same, spread over its pixels: a small one is sooner out of reach
constexpr float WORTH_MOVING = 0.5f;    // the part of what is covered that stays covered

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
  const Vector2 minimum = glm::max(a.Minimum, b.Minimum);
  return {minimum, glm::max(minimum, glm::min(a.Maximum, b.Maximum))};
}

float AreaOf(const Rectangle& rectangle) { return rectangle.Size().x * rectangle.Size().y; }

struct Thing {
  Rectangle Area;  // pixels
  int Worth;
};

// What stands within a rectangle of the screen, in cells: a map may have thousands of markers.
class Coverage {
 public:
  explicit Coverage(const std::vector<Thing>& things)
      : _columns(EndCell(ScreenSize().x) + 2), _sums(_columns * (EndCell(ScreenSize().y) + 2)) {
    for (const auto& [area, worth] : things) {  // its corners: summed up once they are its cells, twice all before one
      const Cells cells(area);
      At(cells.Left + 1, cells.Bottom + 1) += worth;
      At(cells.Right + 1, cells.Bottom + 1) -= worth;
      At(cells.Left + 1, cells.Top + 1) -= worth;
      At(cells.Right + 1, cells.Top + 1) += worth;
    }
    SumUp();
    SumUp();
  }

  float Within(const Rectangle& place) {
    const Cells cells(place);
    return static_cast<float>(At(cells.Right, cells.Top) - At(cells.Left, cells.Top) - At(cells.Right, cells.Bottom) +
                              At(cells.Left, cells.Bottom));
  }

 private:
  static constexpr float CELL = 4;  // pixels
  static std::size_t EndCell(float pixels) { return static_cast<std::size_t>(std::ceil(pixels / CELL)); }

  // Those that a rectangle touches, on the screen; the last ones are no part of it.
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

  std::int64_t& At(std::size_t column, std::size_t row) { return _sums[row * _columns + column]; }

  void SumUp() {
    for (std::size_t i = 1; i < _sums.size(); ++i)
      if (i % _columns != 0) _sums[i] += _sums[i - 1];
    for (std::size_t i = _columns; i < _sums.size(); ++i) _sums[i] += _sums[i - _columns];
  }

  std::size_t _columns;
  std::vector<std::int64_t> _sums;
};

// The pixels of each picture and text, in the order in which they are painted.
class View {
 public:
  explicit View(const SceneObject& toasts) : _toasts(toasts) {
    std::vector<const Canvas*> canvases;
    for (const Canvas* canvas : ActiveList<Canvas>::All())
      if (canvas->FillsScreen()) canvases.push_back(canvas);
    std::stable_sort(canvases.begin(), canvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->PointerOrder() < b->PointerOrder(); });
    for (const Canvas* canvas : canvases) Add(canvas->Object(), {{}, ScreenSize()}, DISPLAY);
  }

  const std::vector<Thing>& Things() const { return _things; }
  float LargestThing() const { return _largest; }  // the part of the screen

 private:
  void Add(const SceneObject& object, const Rectangle& cut, int worth) {
    if (&object == &_toasts || !object.IsActive() || object.IsBeingDestroyed()) return;
    if (const auto* canvas = object.Get<Canvas>(); canvas && !canvas->IsEnabled()) return;
    if (const auto* group = object.Get<CanvasGroup>(); group && group->Alpha() <= 0) return;
    if (object.Get<TransformGesture>() && !object.Get<ScrollView>()) worth = MAP;  // fingers move it out of the way
    if (object.Get<AvoidedByToasts>()) worth = DISPLAY;
    Rectangle inside = cut;
    if (const auto* rect = object.Get<RectTransform>()) {
      const Rectangle whole = rect->ScreenRectangle(), area = Intersection(whole, cut);
      if (const auto* graphic = object.Get<Graphic>(); graphic && IsSeen(*graphic)) AddThing(*graphic, {area, worth});
      if (worth == DISPLAY && object.Get<Selectable>() && AreaOf(area) > 0 && !FillsScreen(whole))
        _things.push_back({area, static_cast<int>(BUTTON / std::max(AreaOf(whole), 1.0f))});
      if (object.Get<Mask>()) inside = area;
    }
    if (AreaOf(inside) > 0)
      for (const SceneObject* child : object.Children()) Add(*child, inside, worth);
  }

  static bool FillsScreen(const Rectangle& area) { return AreaOf(area) >= 0.98f * ScreenSize().x * ScreenSize().y; }

  static bool IsSeen(const Graphic& graphic) {
    const auto* text = dynamic_cast<const TextGraphic*>(&graphic);
    return graphic.IsEnabled() && graphic.ShownTint().A > 0 && !(text && text->Text().empty());
  }

  // Beneath a sheet or a shade over the whole screen nobody works.
  void AddThing(const Graphic& graphic, const Thing& thing) {
    if (AreaOf(thing.Area) <= 0) return;
    const bool fillsScreen = FillsScreen(thing.Area);
    if (fillsScreen && !graphic.IsHittable) return;
    _largest = std::max(_largest, AreaOf(thing.Area) / AreaOf({{}, ScreenSize()}));
    fillsScreen ? _things.clear() : _things.push_back(thing);
  }

  const SceneObject& _toasts;
  std::vector<Thing> _things;
  float _largest = 0;
};

// One below the other, as high as that width makes them.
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

float ToastLayout::LargestSheetShare() const { return View(Object()).LargestThing(); }

void ToastLayout::OnEndOfFrame() {
  std::vector<Ref<SceneObject>> toasts;
  for (SceneObject* toast : Object().Children())
    if (toast->IsActiveSelf() && !toast->IsBeingDestroyed()) toasts.emplace_back(toast);
  const Canvas* canvas = CanvasOf(Object());
  if (!canvas || toasts.empty()) return _toasts.clear();  // nobody sees them
  const Rectangle room = RectOf(Object()).ScreenRectangle();
  const double now = CurrentClock().FrameSeconds();
  const bool isNew = _toasts.empty() || room.Size() != std::exchange(_room, room.Size());
  const bool isSame = toasts == std::exchange(_toasts, toasts);
  if (!isNew && isSame && now < _nextLookSeconds) return;
  _nextLookSeconds = now + LOOK_SECONDS;
  TakePlace(room, canvas->ScaleFactor(), isNew);
}

void ToastLayout::TakePlace(const Rectangle& room, float scale, bool isNew) {
  Coverage coverage(View(Object()).Things());
  const Vector2 size = room.Size() / scale;
  const auto coveredAt = [&](const Vector2& corner, float width, float height) {
    const Vector2 upperLeft = Vector2(room.Minimum.x, room.Maximum.y) + corner * scale, distance(DISTANCE * scale);
    return coverage.Within(
        {upperLeft - Vector2(0, height * scale) - distance, upperLeft + Vector2(width * scale, 0) + distance});
  };
  float least = isNew ? std::numeric_limits<float>::max()
                      : WORTH_MOVING * coveredAt(_corner, _width, StackUp(_toasts, _corner, _width));
  Vector2 corner = _corner;
  float chosen = _width;
  for (const float widest : WIDTHS) {
    if (least <= 0) break;
    const float width = std::min(widest, size.x - 2 * MARGIN), height = StackUp(_toasts, _corner, width);
    for (float top = -MARGIN; least > 0; top -= STEP) {
      for (const float left : {(size.x - width) / 2, size.x - width - MARGIN, MARGIN}) {
        if (const float covered = coveredAt({left, top}, width, height); covered < least) {
          least = covered;
          corner = {left, top};
          chosen = width;
        }
      }
      if (top - STEP - height < MARGIN - size.y) break;
    }
  }
  _corner = corner;
  _width = chosen;
  StackUp(_toasts, _corner, _width);
}

}  // namespace plom
