#include "ToastPlace.h"

#include "ActiveList.h"
#include "Clock.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double LOOK_SECONDS = 0.5;
constexpr float WIDTHS[]{340, 250, 180};  // canvas units, as all below
constexpr float MARGIN = 12, DISTANCE = 4, STEP = 8;
constexpr float WORTH_MOVING = 0.5f;  // the part of what is covered that stays covered

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
  const Vector2 minimum = glm::max(a.Minimum, b.Minimum);
  return {minimum, glm::max(minimum, glm::min(a.Maximum, b.Maximum))};
}

float AreaOf(const Rectangle& rectangle) { return rectangle.Size().x * rectangle.Size().y; }

// How much stands within a rectangle of the screen, in cells: a map may have thousands of markers.
class Coverage {
 public:
  explicit Coverage(const std::vector<Rectangle>& things)
      : _columns(EndCell(ScreenSize().x) + 2), _sums(_columns * (EndCell(ScreenSize().y) + 2)) {
    for (const Rectangle& thing : things) {  // its corners: summed up once they are its cells, twice all before a cell
      const Cells cells(thing);
      ++At(cells.Left + 1, cells.Bottom + 1);
      --At(cells.Right + 1, cells.Bottom + 1);
      --At(cells.Left + 1, cells.Top + 1);
      ++At(cells.Right + 1, cells.Top + 1);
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
  explicit View(const SceneObject& toast) : _toast(toast) {
    std::vector<const Canvas*> canvases;
    for (const Canvas* canvas : ActiveList<Canvas>::All())
      if (canvas->FillsScreen()) canvases.push_back(canvas);
    std::stable_sort(canvases.begin(), canvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->PointerOrder() < b->PointerOrder(); });
    for (const Canvas* canvas : canvases) Add(canvas->Object(), {{}, ScreenSize()});
  }

  const std::vector<Rectangle>& Things() const { return _things; }

 private:
  void Add(const SceneObject& object, const Rectangle& cut) {
    if (&object == &_toast || !object.IsActive() || object.IsBeingDestroyed()) return;
    if (const auto* canvas = object.Get<Canvas>(); canvas && !canvas->IsEnabled()) return;
    if (const auto* group = object.Get<CanvasGroup>(); group && group->Alpha() <= 0) return;
    Rectangle inside = cut;
    if (const auto* rect = object.Get<RectTransform>()) {
      const Rectangle area = Intersection(rect->ScreenRectangle(), cut);
      if (const auto* graphic = object.Get<Graphic>(); graphic && IsSeen(*graphic)) AddThing(*graphic, area);
      if (object.Get<Mask>()) inside = area;
    }
    if (AreaOf(inside) > 0)
      for (const SceneObject* child : object.Children()) Add(*child, inside);
  }

  static bool IsSeen(const Graphic& graphic) {
    const auto* text = dynamic_cast<const TextGraphic*>(&graphic);
    return graphic.IsEnabled() && graphic.ShownTint().A > 0 && !(text && text->Text().empty());
  }

  // Beneath a sheet or a shade over the whole screen nobody works.
  void AddThing(const Graphic& graphic, const Rectangle& area) {
    if (AreaOf(area) <= 0) return;
    if (AreaOf(area) < 0.98f * ScreenSize().x * ScreenSize().y)
      _things.push_back(area);
    else if (graphic.IsHit)
      _things.clear();
  }

  const SceneObject& _toast;
  std::vector<Rectangle> _things;
};

// Where the toast could stand.
struct Place {
  Vector2 Position;
  float Width;
};

void MoveTo(const Place& place, RectTransform& toast) {
  toast.SetAnchoredPosition(place.Position);
  if (toast.SizeDelta().x == place.Width) return;
  toast.SetSizeDelta({place.Width, toast.SizeDelta().y});
  LayOutNow(toast.Object());
  toast.SetSizeDelta({place.Width, PreferredSizeOf(toast.Object()).y});
}

float CoveredAt(const Place& place, RectTransform& toast, Coverage& coverage) {
  MoveTo(place, toast);
  const Rectangle area = toast.ScreenRectangle();
  const Vector2 distance(DISTANCE * CanvasOf(toast.Object())->ScaleFactor());
  return coverage.Within({area.Minimum - distance, area.Maximum + distance});
}

}  // namespace

// Out of sight until the frame ends, when all stands that it must not cover.
void ToastPlace::OnCreated() {
  RectOf(Object()).SetAnchors({0, 1}, {0, 1}).SetPivot({0, 1}).SetAnchoredPosition(Vector2(2 * ScreenSize().y));
}

void ToastPlace::OnEndOfFrame() {
  if (!CanvasOf(Object())) return;  // nobody sees it
  const Vector2 room = RectOf(*Object().Parent()).Size();
  const double now = CurrentClock().FrameSeconds();
  const bool isNew = room != std::exchange(_room, room);
  if (!isNew && now < _nextLookSeconds) return;
  _nextLookSeconds = now + LOOK_SECONDS;

  RectTransform& toast = RectOf(Object());
  Coverage coverage(View(Object()).Things());
  Place best{toast.AnchoredPosition(), toast.SizeDelta().x};
  float least = isNew ? std::numeric_limits<float>::max() : WORTH_MOVING * CoveredAt(best, toast, coverage);
  for (const float widest : WIDTHS) {
    const float width = std::min(widest, room.x - 2 * MARGIN);
    for (float top = -MARGIN; least > 0; top -= STEP) {
      for (const float left : {(room.x - width) / 2, room.x - width - MARGIN, MARGIN}) {
        const Place place{{left, top}, width};
        if (const float covered = CoveredAt(place, toast, coverage); covered < least) {
          least = covered;
          best = place;
        }
      }
      if (top - STEP - toast.Size().y < MARGIN - room.y) break;
    }
  }
  MoveTo(best, toast);
}

}  // namespace plom
