#include "TouchHandling.h"

#include "ActiveList.h"
#include "Camera.h"
#include "Graphics.h"
#include "Phone.h"
#include "PointerTracker.h"
#include "Rays.h"
#include "Screen.h"

namespace plom {
namespace {

struct Finger {
  PointerEvent Event;
  std::vector<Ref<Gesture>> Gestures;
};

struct TouchState {
  std::vector<Finger> Fingers;
  std::vector<Ref<Component>> Surfaces;
  Event<> Finished;
};

TouchState& State() {
  static TouchState state;
  return state;
}

std::vector<Ref<Gesture>> GesturesAbove(SceneObject* object) {
  std::vector<Ref<Gesture>> gestures;
  for (; object; object = object->Parent())
    for (Gesture* gesture : object->GetAll<Gesture>())
      if (gesture->IsActiveAndEnabled()) gestures.emplace_back(gesture);
  return gestures;
}

PointerEvent ToEvent(const Touch& touch) {
  PointerEvent event{touch.Finger, touch.Position, touch.Previous, {}};
  if (const auto hits = HitsAt(touch.Position); !hits.empty()) event.Hit = hits.front();
  return event;
}

void Begin(const Touch& touch) {
  Finger finger{ToEvent(touch), {}};
  finger.Gestures = GesturesAbove(finger.Event.Hit.Target.Get());
  State().Fingers.push_back(finger);
  for (const Ref<Gesture>& gesture : finger.Gestures)
    if (gesture) gesture->Press(finger.Event);
}

void Move(Finger& finger, const Touch& touch) {
  finger.Event = ToEvent(touch);
  for (const Ref<Gesture>& gesture : finger.Gestures)
    if (gesture) gesture->Move(finger.Event);
}

void End(const Touch& touch) {
  auto& fingers = State().Fingers;
  const auto place = std::find_if(fingers.begin(), fingers.end(), [&](const Finger& f) { return f.Event.Finger == touch.Finger; });
  if (place == fingers.end()) return;
  Move(*place, touch);
  const Finger finger = *place;
  for (const Ref<Gesture>& gesture : finger.Gestures)
    if (gesture) gesture->Release(finger.Event, touch.Phase == TouchPhase::Cancelled);
  std::erase_if(State().Fingers, [&](const Finger& f) { return f.Event.Finger == touch.Finger; });
}

void UpdateTrackers() {
  const auto& trackers = ActiveList<PointerTracker>::All();
  if (trackers.empty()) return;
  std::vector<PointerEvent> pointers = PressedFingers();
  PointerEvent centre{CENTRE_POINTER, ScreenSize() / 2.0f, ScreenSize() / 2.0f, {}};
  if (const auto hits = HitsAt(centre.Position, false); !hits.empty()) centre.Hit = hits.front();
  pointers.push_back(centre);
  std::vector<Ref<PointerTracker>> living(trackers.begin(), trackers.end());
  for (const auto& tracker : living) {
    if (!tracker) continue;
    std::vector<PointerEvent> over;
    for (const PointerEvent& pointer : pointers)
      if (const SceneObject* target = pointer.Hit.Target.Get(); target && target->IsChildOf(tracker->Object())) over.push_back(pointer);
    tracker->Update(over);
  }
}

}  // namespace

void RegisterPointerSurface(Component& surface) {
  std::erase_if(State().Surfaces, [](const Ref<Component>& known) { return !known; });
  State().Surfaces.emplace_back(&surface);
}

std::vector<PointerHit> HitsAt(const Vector2& pixel, bool withCanvases) {
  const int ignored = LayerByName("Ignore Raycast");
  std::vector<PointerHit> hits;
  if (withCanvases) {
    std::vector<IPointerSurface*> surfaces;
    for (const Ref<Component>& surface : State().Surfaces)
      if (surface && surface->IsActiveAndEnabled()) surfaces.push_back(dynamic_cast<IPointerSurface*>(surface.Get()));
    std::stable_sort(surfaces.begin(), surfaces.end(),
                     [](const auto* a, const auto* b) { return a->PointerOrder() > b->PointerOrder(); });
    for (const IPointerSurface* surface : surfaces)
      for (PointerHit& hit : surface->HitAll(pixel))
        if (hit.Target && hit.Target->Layer() != ignored) hits.push_back(std::move(hit));
  }
  if (const Camera* camera = Camera::Main())
    for (const RayHit& hit : CastRayAll(camera->ScreenRay(pixel), camera->FarMetres, ~(1u << ignored)))
      hits.push_back({&hit.Target->Object(), hit.Point, hit.Normal, hit.DistanceMetres, false});
  return hits;
}

void HandleTouches() {
  for (const Touch& touch : CurrentPhone().Touches->Touches()) {
    if (touch.Phase == TouchPhase::Began)
      Begin(touch);
    else if (touch.Phase == TouchPhase::Ended || touch.Phase == TouchPhase::Cancelled)
      End(touch);
    else
      for (Finger& finger : State().Fingers)
        if (finger.Event.Finger == touch.Finger) Move(finger, touch);
  }
  for (const Ref<Gesture>& gesture : GesturesUnderFingers())
    if (gesture) gesture->Tick();
  UpdateTrackers();
  State().Finished.Invoke();
}

Event<>& TouchFrameFinished() { return State().Finished; }

std::vector<PointerEvent> PressedFingers() {
  std::vector<PointerEvent> fingers;
  for (const Finger& finger : State().Fingers) fingers.push_back(finger.Event);
  return fingers;
}

std::vector<Ref<Gesture>> GesturesUnderFingers() {
  std::vector<Ref<Gesture>> gestures;
  for (const Finger& finger : State().Fingers)
    for (const Ref<Gesture>& gesture : finger.Gestures)
      if (std::find(gestures.begin(), gestures.end(), gesture) == gestures.end()) gestures.push_back(gesture);
  return gestures;
}

}  // namespace plom
