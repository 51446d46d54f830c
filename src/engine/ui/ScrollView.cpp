#include "ScrollView.h"

#include "Canvas.h"
#include "Clock.h"
#include "Phone.h"
#include "Screen.h"

namespace plom {
namespace {
constexpr float SPEED_RATIO_AFTER_SECOND = 0.135f;  // this part of the speed remains after one second
constexpr float OVERSCROLL_RATIO = 0.4f;            // beyond its end, the content moves slower than the pointer
constexpr float SPRING_BACK_SECONDS = 0.1f;
constexpr float UNITS_PER_WHEEL_STEP = 60;  // canvas units by which one step of the mouse wheel scrolls
constexpr float MIN_SCROLL_SPEED = 5;       // in canvas units per second; slower content stops
}  // namespace

ScrollView::ScrollView() {
  AllowedKinds = TRANSFORM_TRANSLATION;
  Transformed.AddListener(this, [this] { ScrollByDrag(); });
}

void ScrollView::OnPressed(const PointerEvent& pointer) {
  TransformGesture::OnPressed(pointer);
  _velocity = Vector2(0);  // the press stops content that is still moving
}

bool ScrollView::MayBegin() const {
  if (!Content || !Viewport) return false;
  const bool isHorizontal = std::abs(DeltaPixels.x) > std::abs(DeltaPixels.y);
  const Vector2 hiddenSize = Content->Size() - Viewport->Size();
  return isHorizontal ? Horizontal && hiddenSize.x > 0 : Vertical && hiddenSize.y > 0;
}

bool ScrollView::IsSimultaneousByDefault(const Gesture& other) const {
  return dynamic_cast<const FlickGesture*>(&other);
}

// Returns how far the content is scrolled beyond its end, which leaves a gap at the border of the window. Positive if
// the content is too far to the right or up, negative if it is too far to the left or down. Content that fits into the
// window belongs at its left and upper border.
Vector2 ScrollView::Overshoot() const {
  Content->PlaceObject();  // the window may have changed its size
  const Rectangle windowArea = Viewport->LocalRectangle();
  const Rectangle contentArea = Content->LocalRectangle();
  const Vector2 contentOrigin = Vector2(Content->Object().LocalPosition());
  const Vector2 lowerLeftGap = contentOrigin + contentArea.Minimum - windowArea.Minimum;   // above 0 if there is a gap
  const Vector2 upperRightGap = contentOrigin + contentArea.Maximum - windowArea.Maximum;  // below 0 if there is a gap
  const auto overshootOnAxis = [](float lowGap, float highGap, bool contentFits, bool startsAtUpperEnd) {
    if (contentFits) return startsAtUpperEnd ? highGap : lowGap;
    return lowGap > 0 ? lowGap : highGap < 0 ? highGap : 0.0f;
  };
  return {overshootOnAxis(lowerLeftGap.x, upperRightGap.x, contentArea.Size().x <= windowArea.Size().x, false),
          overshootOnAxis(lowerLeftGap.y, upperRightGap.y, contentArea.Size().y <= windowArea.Size().y, true)};
}

void ScrollView::MoveContent(const Vector2& offset) {
  const Vector2 allowedOffset(Horizontal ? offset.x : 0, Vertical ? offset.y : 0);
  if (allowedOffset != Vector2(0)) Content->SetAnchoredPosition(Content->AnchoredPosition() + allowedOffset);
}

void ScrollView::ScrollByDrag() {
  const Canvas* canvas = CanvasOf(Object());
  if (!canvas || !Content || !Viewport) return;
  const Vector2 dragMovement = DeltaPixels / canvas->ScaleFactor();
  const Vector2 overshoot = glm::abs(Overshoot());
  MoveContent(dragMovement * Vector2(overshoot.x > 0 ? OVERSCROLL_RATIO : 1, overshoot.y > 0 ? OVERSCROLL_RATIO : 1));
  const auto frameSeconds = static_cast<float>(std::max(CurrentClock().FrameDelta(), 0.001));
  _velocity = glm::mix(_velocity, dragMovement / frameSeconds, 0.5f);
  _wasDragged = true;
}

void ScrollView::OnEveryFrame() {
  if (!Content || !Viewport) return;
  const auto frameSeconds = static_cast<float>(CurrentClock().FrameDelta());
  const float wheelSteps = CurrentPhone().Touches ? CurrentPhone().Touches->WheelSteps() : 0;
  if (wheelSteps != 0 && Viewport->ScreenRectangle().Contains(ScreenSize() / 2.0f))
    MoveContent({0, -wheelSteps * UNITS_PER_WHEEL_STEP});
  const bool wasDragged = std::exchange(_wasDragged, false);
  if (!Pointers().empty()) {
    if (!wasDragged) _velocity *= 0.5f;  // the pointer rests, so the content must not move on after the release
  } else {
    const Vector2 overshoot = Overshoot() * Vector2(Horizontal, Vertical);
    if (glm::length(overshoot) > 0.1f) {
      _velocity = Vector2(0);
      MoveContent(-overshoot * std::min(1.0f, frameSeconds / SPRING_BACK_SECONDS));
    } else if (HasInertia && glm::length(_velocity) > MIN_SCROLL_SPEED) {
      MoveContent(_velocity * frameSeconds);
      _velocity *= std::pow(SPEED_RATIO_AFTER_SECOND, frameSeconds);
    }
  }
  UpdateScrollbars();
}

Vector2 ScrollView::NormalisedPosition() const {
  if (!Content || !Viewport) return {0, 1};
  Content->PlaceObject();
  const Rectangle windowArea = Viewport->LocalRectangle();
  const Rectangle contentArea = Content->LocalRectangle();
  const Vector2 hiddenSize = contentArea.Size() - windowArea.Size();
  const Vector2 hiddenAtLowerLeft =
      windowArea.Minimum - Vector2(Content->Object().LocalPosition()) - contentArea.Minimum;
  return {hiddenSize.x > 0 ? hiddenAtLowerLeft.x / hiddenSize.x : 0,
          hiddenSize.y > 0 ? hiddenAtLowerLeft.y / hiddenSize.y : 1};
}

void ScrollView::SetNormalisedPosition(const Vector2& position) {
  if (!Content || !Viewport) return;
  const Vector2 hiddenSize = glm::max(Content->Size() - Viewport->Size(), Vector2(0));
  MoveContent((NormalisedPosition() - position) * hiddenSize);
  _velocity = Vector2(0);
}

void ScrollView::ScrollTo(const RectTransform& entry) {
  if (!Content || !Viewport) return;
  LayOutNow(Object());
  const auto upperLeftOf = [this](const RectTransform& rect) {
    return Vector2(Viewport->Object().ToLocal(rect.WorldCorners()[1]));
  };
  MoveContent(upperLeftOf(*Viewport) - upperLeftOf(entry));
  MoveContent(-Overshoot());
  _velocity = Vector2(0);
}

void ScrollView::UpdateScrollbars() {
  if (!HorizontalScrollbar && !VerticalScrollbar) return;
  const Vector2 scrollPosition = NormalisedPosition();
  const Vector2 visibleRatio = Viewport->Size() / glm::max(Content->Size(), Vector2(1));
  if (HorizontalScrollbar) HorizontalScrollbar->Show(scrollPosition.x, visibleRatio.x);
  if (VerticalScrollbar) VerticalScrollbar->Show(scrollPosition.y, visibleRatio.y);
}

void ScrollView::CopyTo(Component& copy, const CopyMap& map) const {
  TransformGesture::CopyTo(copy, map);
  auto& scrollViewCopy = static_cast<ScrollView&>(copy);
  scrollViewCopy.Viewport = map.Find(Viewport);
  scrollViewCopy.Content = map.Find(Content);
  scrollViewCopy.Horizontal = Horizontal;
  scrollViewCopy.Vertical = Vertical;
  scrollViewCopy.HasInertia = HasInertia;
  scrollViewCopy.HorizontalScrollbar = map.Find(HorizontalScrollbar);
  scrollViewCopy.VerticalScrollbar = map.Find(VerticalScrollbar);
}

}  // namespace plom
