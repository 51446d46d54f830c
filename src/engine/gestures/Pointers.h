// What lies under a finger.
#pragma once

#include <vector>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

// The finger that hovers at the screen's centre has this number: never pressed, not counted, blind to canvases.
inline constexpr int CENTRE_POINTER = -1;

struct PointerHit {
  Ref<SceneObject> Target;
  Vector3 WorldPoint{0};
  Vector3 WorldNormal{0};
  float DistanceMetres = 0;
  bool IsCanvas = false;
};

// What fingers do is measured on the glass: one phone's pixels are half as large as another's.
float PixelsPerMillimetre();
inline constexpr float TAP_MOVE_TOLERANCE =
    3.2f;  // millimetres; no farther strays a finger that means to stay or to come back

struct PointerEvent {
  int Finger = 0;
  Vector2 Position{0};  // pixels
  Vector2 Previous{0};
  PointerHit Hit;
};

// Topmost first: canvases by order, then colliders through the main camera. Objects on the layer "Ignore Raycast" are
// never hit.
std::vector<PointerHit> HitsAt(const Vector2& pixel, bool withCanvases = true);

// Canvases offer their widgets here; the top one first.
class IPointerSurface {
 public:
  virtual ~IPointerSurface() = default;
  virtual int PointerOrder() const = 0;  // higher is nearer to the user
  virtual std::vector<PointerHit> HitAll(const Vector2& pixel) const = 0;
};
// It is asked while its component is active and enabled. Of surfaces with equal orders the nearer one counts, then the
// one that was registered last; registering again moves it there.
void RegisterPointerSurface(Component& surface);

}  // namespace plom
