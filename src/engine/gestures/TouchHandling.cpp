#include "TouchHandling.h"

#include <map>
#include <optional>

#include "CachedRay.h"
#include "Camera.h"
#include "Clock.h"
#include "EngineLog.h"
#include "Graphics.h"
#include "Phone.h"
#include "PointerTracker.h"
#include "Screen.h"
#include "ShownWidgets.h"
#include "TapGuard.h"
#include "TransformGesture.h"

namespace plom {
namespace {

struct PressedPointer {
  PointerEvent Event;
  std::vector<Ref<Gesture>> Gestures;
  Vector2 Start{0};
  // Positions of all pressed pointers when this one was pressed, by id. For later pointers: where they were pressed.
  std::map<int, Vector2> PositionsAtStart;
  bool HasDraggedWithOthers = false;
};

constexpr double DOUBLE_TAP_SECONDS = 0.3, REACTION_SECONDS = 0.8;

// The last tap. A second tap soon after it is ignored if something else is now at the position of the first one.
struct Tap {
  double IgnoreNextUntil = -1e9;   // frame time in seconds, up to which a second tap may be ignored
  double LongestFrameSeconds = 0;  // since the tap
  Vector2 Centre{0};
  float RadiusPixels = 0;
  bool DidHideScene = false;
  std::optional<Ref<Gesture>> TouchedGesture;  // std::nullopt if the tap hit the scene, or a widget without gestures
  ShownWidgets WidgetsBefore;                  // before the tap had any effect
  Ref<SceneObject> TopmostWidget;              // at the position of the tap, now
  double TopmostSince = -1e9;
};

struct TouchState {
  Tap LastTap;
  double LastFrameSeconds = 0;
  std::vector<PressedPointer> Pointers;
  std::vector<Ref<Component>> Surfaces;
  ShownWidgets (*ListShownWidgets)() = [] { return ShownWidgets(); };
  std::vector<Ref<PointerTracker>> Trackers;  // those with a pointer over them
  bool IsCallingGestures = false;
  std::function<bool()> IsBlockOver;  // empty if no pointer is blocked
  Event<> FrameFinished;
};

TouchState& State() {
  static TouchState state;
  return state;
}

int IgnoreRaycastLayer() { return LayerByName("Ignore Raycast"); }

std::vector<Ref<Gesture>> GesturesFor(SceneObject* object) {
  std::vector<Ref<Gesture>> gestures;
  for (; object; object = object->Parent())
    for (Gesture* gesture : object->GetAll<Gesture>())
      if (gesture->IsActiveAndEnabled()) gestures.emplace_back(gesture);
  return gestures;
}

// Calls all gestures in order. If a listener throws, logs the exception and continues with the next gesture.
template <class Call>
void CallEach(const std::vector<Ref<Gesture>>& gestures, Call&& call) {
  State().IsCallingGestures = true;
  for (const Ref<Gesture>& gesture : gestures) {
    try {
      if (gesture) call(*gesture);
    } catch (...) {
      WriteException(std::current_exception());
    }
  }
  State().IsCallingGestures = false;
}

bool ArePointersBlocked() {
  auto& isOver = State().IsBlockOver;
  if (isOver && isOver()) isOver = {};
  return static_cast<bool>(isOver);
}

std::vector<PointerHit> CanvasHits(const Vector2& pixel) {
  struct SurfaceHits {
    int Order;
    std::vector<PointerHit> Hits;
  };
  std::vector<SurfaceHits> surfaces;  // the last surface first, as it is drawn on top
  for (auto surfaceRef = State().Surfaces.rbegin(); surfaceRef != State().Surfaces.rend(); ++surfaceRef) {
    if (!*surfaceRef || !(*surfaceRef)->IsActiveAndEnabled()) continue;
    const auto* surface = dynamic_cast<const IPointerSurface*>(surfaceRef->Get());
    SurfaceHits found{surface->PointerOrder(), surface->HitAll(pixel)};
    std::erase_if(found.Hits,
                  [](const PointerHit& hit) { return !hit.Target || hit.Target->Layer() == IgnoreRaycastLayer(); });
    if (!found.Hits.empty()) surfaces.push_back(std::move(found));
  }
  std::stable_sort(surfaces.begin(), surfaces.end(), [](const SurfaceHits& a, const SurfaceHits& b) {
    return a.Order != b.Order ? a.Order > b.Order : a.Hits.front().DistanceMetres < b.Hits.front().DistanceMetres;
  });
  std::vector<PointerHit> hits;
  for (const SurfaceHits& surface : surfaces) hits.insert(hits.end(), surface.Hits.begin(), surface.Hits.end());
  return hits;
}

PointerHit ToPointerHit(const RayHit& hit) {
  return {&hit.Target->Object(), hit.Point, hit.Normal, hit.DistanceMetres, false};
}

// Returns the topmost widget at this pixel, or else the nearest object. Sees through transparent colliders.
PointerHit TopmostHit(const Vector2& pixel, bool withCanvases) {
  if (withCanvases)
    if (const auto hits = CanvasHits(pixel); !hits.empty()) return hits.front();
  const Camera* camera = Camera::Main();
  RayHit hit;
  const bool isHit =
      camera && CastCachedRay(camera->ScreenRay(pixel), camera->FarMetres, ~(1u << IgnoreRaycastLayer()), hit);
  return isHit ? ToPointerHit(hit) : PointerHit();
}

PointerEvent ToEvent(const Touch& touch) {
  return {touch.PointerId, touch.Position, touch.Previous, TopmostHit(touch.Position, true)};
}

void Move(PressedPointer& pointer, const Touch& touch) {
  pointer.Event = ToEvent(touch);
  CallEach(pointer.Gestures, [&](Gesture& gesture) { gesture.Move(pointer.Event); });
}

Ref<SceneObject> FindTopmostWidget(const Vector2& pixel) {
  const auto hits = CanvasHits(pixel);
  return hits.empty() ? Ref<SceneObject>() : hits.front().Target;
}

Tap TapAt(const Vector2& centre, float radius, double seconds) {
  return {.IgnoreNextUntil = CurrentClock().FrameSeconds() + seconds,
          .Centre = centre,
          .RadiusPixels = radius,
          .WidgetsBefore = State().ListShownWidgets(),
          .TopmostWidget = FindTopmostWidget(centre)};
}

// True if a button with a TapGuard may be visible: hidden screens can have active widgets, but their canvas is
// disabled. If false, the search for the topmost widget is skipped, as it is slow over a map.
bool HasVisibleTapGuard() {
  return std::ranges::any_of(ActiveList<TapGuard>::All(), [](const TapGuard* button) {
    const auto* surface = dynamic_cast<const Component*>(button->Object().GetInParents<IPointerSurface>());
    return surface && surface->IsActiveAndEnabled();
  });
}

// Updates the topmost widget at the position of the last tap. It may change at any time, even long after the tap.
void UpdateWidgetAtLastTap() {
  Tap& last = State().LastTap;
  const Ref<SceneObject> topmost = HasVisibleTapGuard() ? FindTopmostWidget(last.Centre) : nullptr;
  if (topmost == last.TopmostWidget) return;
  last.TopmostWidget = topmost;
  last.TopmostSince = CurrentClock().FrameSeconds();
}

// True if this button is now on top at the position of the last tap. For a short time, it then ignores all presses.
bool IsAtLastTap(const TapGuard& button) {
  const Ref<SceneObject>& topmost = State().LastTap.TopmostWidget;
  return topmost && topmost->GetInParents<TapGuard>() == &button;
}

bool GuardsRepetition(const Tap& tap) {
  const auto* button = tap.TopmostWidget ? tap.TopmostWidget->GetInParents<TapGuard>() : nullptr;
  return button && button->GuardsRepeatedTaps;
}

// True if the tapped widget has disappeared, as the buttons of a dialog do after a choice.
bool IsHiddenNow(const Ref<Gesture>& touched) {
  if (!touched || !touched->Object().IsActive()) return true;
  const auto* surface = dynamic_cast<const Component*>(touched->Object().GetInParents<IPointerSurface>());
  return surface && !surface->IsActiveAndEnabled();
}

// True if the touch must be ignored, as the user has probably not seen yet what is now at the position of the last tap.
// The longest frame since that tap is not counted as time to see it, as opening a screen may block the display.
bool IsAccidentalSecondTap(const PointerEvent& touch) {
  Tap& lastTap = State().LastTap;
  const double now = CurrentClock().FrameSeconds();
  const Ref<SceneObject>& target = touch.Hit.Target;
  const bool hasChangedThere = glm::distance(touch.Position, lastTap.Centre) <= lastTap.RadiusPixels &&
                               ((lastTap.TouchedGesture && IsHiddenNow(*lastTap.TouchedGesture)) ||
                                ((touch.Hit.IsCanvas || lastTap.DidHideScene) &&
                                 std::ranges::find(lastTap.WidgetsBefore, target) == lastTap.WidgetsBefore.end()));
  if (const auto* button = target ? target->GetInParents<TapGuard>() : nullptr)
    return (hasChangedThere || IsAtLastTap(*button)) && now < lastTap.TopmostSince + REACTION_SECONDS;
  if (!hasChangedThere || now - lastTap.LongestFrameSeconds > lastTap.IgnoreNextUntil) return false;
  lastTap.IgnoreNextUntil = now + DOUBLE_TAP_SECONDS;
  lastTap.LongestFrameSeconds = 0;
  return true;
}

// True if this pointer takes part in a drag by several pointers, and one of them has moved since both were pressed.
// Movements within the tap tolerance do not count.
bool IsDraggingWithOthers(const PressedPointer& pointer) {
  const float tolerance = TAP_MOVE_TOLERANCE * PixelsPerMillimetre();
  return std::ranges::any_of(pointer.Gestures, [&](const Ref<Gesture>& gesture) {
    const auto* transform = dynamic_cast<const TransformGesture*>(gesture.Get());
    return transform && transform->State() == GestureState::Changed && transform->Pointers().size() > 1 &&
           std::ranges::any_of(transform->Pointers(), [&](const PointerEvent& other) {
             const auto start = pointer.PositionsAtStart.find(other.PointerId);
             return start != pointer.PositionsAtStart.end() && glm::distance(other.Position, start->second) > tolerance;
           });
  });
}

void UpdateDragsWithOthers() {
  for (PressedPointer& pointer : State().Pointers) pointer.HasDraggedWithOthers |= IsDraggingWithOthers(pointer);
}

// True if the pointer was part of a drag. Only valid after its release.
bool WasDragged(const PressedPointer& pointer) {
  return pointer.HasDraggedWithOthers || std::ranges::any_of(pointer.Gestures, [](const Ref<Gesture>& gesture) {
           const auto* transform = dynamic_cast<const TransformGesture*>(gesture.Get());
           return transform && transform->PreviousState() == GestureState::Ended;
         });
}

// Ends a touch. The pointer stays in the list of pressed pointers until its gestures have handled the release.
void End(const Touch& touch) {
  auto& pointers = State().Pointers;
  const auto found = std::find_if(pointers.begin(), pointers.end(),
                                  [&](const PressedPointer& f) { return f.Event.PointerId == touch.PointerId; });
  if (found == pointers.end()) return;
  Move(*found, touch);
  UpdateDragsWithOthers();
  const PressedPointer pointer = *found;
  const bool isCancelled = touch.Phase == TouchPhase::Cancelled;
  const bool ignoresTap = ArePointersBlocked() || pointer.HasDraggedWithOthers;
  std::optional<Tap> tap;
  const float tolerance = TAP_MOVE_TOLERANCE * PixelsPerMillimetre();
  if (!isCancelled && glm::distance(touch.Position, pointer.Start) <= tolerance)
    tap = TapAt(pointer.Start, tolerance, DOUBLE_TAP_SECONDS);
  if (tap && pointer.Event.Hit.IsCanvas && !pointer.Gestures.empty()) tap->TouchedGesture = pointer.Gestures.front();
  for (const bool isFirst : {true, false})
    CallEach(pointer.Gestures, [&](Gesture& gesture) {
      if (gesture.ReceivesReleaseFirst() != isFirst) return;
      gesture.Release(pointer.Event, isCancelled || (ignoresTap && gesture.State() == GestureState::Possible));
    });
  if (tap && GuardsRepetition(*tap)) tap->TopmostWidget = nullptr;  // the button counts as new and ignores quick taps
  if (tap && !WasDragged(pointer)) State().LastTap = std::move(*tap);
  std::erase_if(State().Pointers, [&](const PressedPointer& f) { return f.Event.PointerId == touch.PointerId; });
}

void Begin(const Touch& touch) {
  // Ends an older touch with the same id, in case its end was not reported.
  End({touch.PointerId, TouchPhase::Cancelled, touch.Position, touch.Position});
  PressedPointer pointer{.Event = ToEvent(touch), .Start = touch.Position};
  UpdateWidgetAtLastTap();  // another pointer may have changed the widget in this frame
  if (IsAccidentalSecondTap(pointer.Event)) return;
  pointer.Gestures = GesturesFor(pointer.Event.Hit.Target.Get());
  pointer.PositionsAtStart[touch.PointerId] = touch.Position;
  for (PressedPointer& other : State().Pointers) {
    pointer.PositionsAtStart[other.Event.PointerId] = other.Event.Position;
    other.PositionsAtStart[touch.PointerId] = touch.Position;
  }
  State().Pointers.push_back(pointer);
  CallEach(pointer.Gestures, [&](Gesture& gesture) { gesture.AddPointer(pointer.Event); });
  CallEach(pointer.Gestures, [&](Gesture& gesture) { gesture.Press(pointer.Event); });
}

// Only updates the trackers that a pointer is or was over, as there are thousands of others.
void UpdateTrackers() {
  if (!PointerTracker::IsAnyEnabled()) return;
  std::vector<PointerEvent> pointers = PressedPointers();
  const Vector2 centre = ScreenSize() / 2.0f;
  pointers.push_back({CENTRE_POINTER, centre, centre, TopmostHit(centre, false)});
  std::vector<Ref<PointerTracker>> affectedTrackers = std::exchange(State().Trackers, {});
  for (const PointerEvent& pointer : pointers)
    for (const SceneObject* object = pointer.Hit.Target.Get(); object; object = object->Parent())
      for (PointerTracker* tracker : object->GetAll<PointerTracker>())
        if (std::find(affectedTrackers.begin(), affectedTrackers.end(), tracker) == affectedTrackers.end())
          affectedTrackers.emplace_back(tracker);
  for (const auto& tracker : affectedTrackers) {
    if (!tracker || !tracker->IsActiveAndEnabled()) continue;  // a listener may have hidden it
    std::vector<PointerEvent> pointersOver;
    for (const PointerEvent& pointer : pointers)
      if (const SceneObject* target = pointer.Hit.Target.Get(); target && target->IsChildOf(tracker->Object()))
        pointersOver.push_back(pointer);
    try {
      tracker->Update(pointersOver);
    } catch (...) {
      WriteException(std::current_exception());
    }
    if (tracker && tracker->IsOver()) State().Trackers.push_back(tracker);
  }
}

}  // namespace

void SetShownWidgets(ShownWidgets (*list)()) { State().ListShownWidgets = list; }

void RegisterPointerSurface(Component& surface) {
  std::erase_if(State().Surfaces, [&](const Ref<Component>& other) { return !other || other == &surface; });
  State().Surfaces.emplace_back(&surface);
}

float PixelsPerMillimetre() {
  constexpr float MILLIMETRES_PER_INCH = 25.4f;
  return CurrentPhone().Screen->DotsPerInch() / MILLIMETRES_PER_INCH;
}

std::vector<PointerHit> HitsAt(const Vector2& pixel, bool withCanvases) {
  std::vector<PointerHit> hits;
  if (withCanvases) hits = CanvasHits(pixel);
  if (const Camera* camera = Camera::Main())
    for (const RayHit& hit : CastRayAll(camera->ScreenRay(pixel), camera->FarMetres, ~(1u << IgnoreRaycastLayer())))
      hits.push_back(ToPointerHit(hit));
  return hits;
}

void HandleTouches() {
  const double now = CurrentClock().FrameSeconds();
  double& longestFrame = State().LastTap.LongestFrameSeconds;
  longestFrame = std::max(longestFrame, now - std::exchange(State().LastFrameSeconds, now));
  UpdateWidgetAtLastTap();
  for (const Touch& touch : CurrentPhone().Touches->Touches()) {
    if (touch.Phase == TouchPhase::Began)
      Begin(touch);
    else if (touch.Phase == TouchPhase::Ended || touch.Phase == TouchPhase::Cancelled)
      End(touch);
    else
      for (PressedPointer& pointer : State().Pointers)
        if (pointer.Event.PointerId == touch.PointerId) Move(pointer, touch);
  }
  CallEach(GesturesUnderPointers(), [](Gesture& gesture) { gesture.Tick(); });
  UpdateDragsWithOthers();
  UpdateTrackers();
  State().FrameFinished.Invoke();
}

void ResetLastTap() { State().LastTap = {}; }

void IgnoreLateTap(const Vector2& centre, float radius, double seconds) {
  State().LastTap = TapAt(centre, radius, seconds + DOUBLE_TAP_SECONDS);
  State().LastTap.DidHideScene = true;
}

void BlockOtherPointers(std::function<bool()> isOver) { State().IsBlockOver = std::move(isOver); }

bool IsHandlingPointer() { return State().IsCallingGestures; }

Event<>& TouchFrameFinished() { return State().FrameFinished; }

std::vector<PointerEvent> PressedPointers() {
  std::vector<PointerEvent> pointers;
  for (const PressedPointer& pointer : State().Pointers) pointers.push_back(pointer.Event);
  return pointers;
}

std::vector<Ref<Gesture>> GesturesUnderPointers() {
  std::vector<Ref<Gesture>> gestures;
  for (const PressedPointer& pointer : State().Pointers)
    for (const Ref<Gesture>& gesture : pointer.Gestures)
      if (std::find(gestures.begin(), gestures.end(), gesture) == gestures.end()) gestures.push_back(gesture);
  return gestures;
}

std::vector<Ref<Gesture>> GesturesSharingPointer(const Gesture& gesture) {
  std::vector<Ref<Gesture>> otherGestures;
  for (const PressedPointer& pointer : State().Pointers) {
    const bool isShared =
        std::any_of(pointer.Gestures.begin(), pointer.Gestures.end(), [&](const auto& g) { return g == &gesture; });
    if (!isShared) continue;
    for (const Ref<Gesture>& other : pointer.Gestures)
      if (!(other == &gesture)) otherGestures.push_back(other);
  }
  return otherGestures;
}

}  // namespace plom
