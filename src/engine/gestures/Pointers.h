// Pointers, and the objects under them. Each touch has a pointer, and one more is always at the centre of the screen.
#pragma once

#include <vector>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

// The id of the pointer at the centre of the screen. This pointer is never pressed, so PressedPointers() does not
// contain it. It hits only objects in the scene, not canvases.
inline constexpr int CENTRE_POINTER = -1;

struct PointerHit {
  Ref<SceneObject> HitObject;
  Vector3 WorldPoint{0};
  Vector3 WorldNormal{0};
  float DistanceMetres = 0;
};

// Converts distances on the screen. Gestures measure in millimetres, because phones have pixels of different sizes.
float PixelsPerMillimetre();
// A pointer may move up to this distance during a tap or a long press.
inline constexpr float TAP_TOLERANCE_MILLIMETRES = 3.2f;

struct PointerEvent {
  int PointerId = 0;
  Vector2 Position{0};  // pixels
  Vector2 PreviousPosition{0};
  PointerHit Hit;
};

// Returns all objects at this pixel, the topmost first: widgets by the order of their canvases, then the colliders on
// the ray from the main camera through the pixel. Objects on the layer "Ignore Raycast" are never hit.
std::vector<PointerHit> HitsAt(const Vector2& pixel, bool withCanvases = true);

// Implemented by canvases. FindHits returns the widgets at this pixel, the topmost first.
class IPointerSurface {
 public:
  virtual ~IPointerSurface() = default;
  virtual int PointerOrder() const = 0;  // surfaces with a higher order are on top
  virtual std::vector<PointerHit> FindHits(const Vector2& pixel) const = 0;
};
// Registers a component that implements IPointerSurface. Pointers hit the surface while the component is active and
// enabled. If surfaces have equal orders, the nearest is on top. If their distances are equal, too, the surface that
// was registered last is on top. Registering a surface again makes it the last one.
void RegisterPointerSurface(Component& surface);

}  // namespace plom
