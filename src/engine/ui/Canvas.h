// A surface for widgets. Later siblings draw on top.
#pragma once

#include "Camera.h"
#include "Component.h"
#include "Gestures.h"
#include "RectTransform.h"

namespace plom {

enum class CanvasKind {
  Overlay,  // over everything; world units are pixels, origin bottom left
  Camera,   // laid out like an overlay, drawn with its camera
  World     // stands in the scene in metres, depth-tested, hit through the camera
};

class Canvas : public Component, public IPointerSurface {
 public:
  CanvasKind Kind = CanvasKind::Overlay;
  int Order = 0;              // higher is nearer to the user
  Ref<Camera> RenderCamera;   // of a camera or world canvas; none: the main one
  bool FacesCamera = false;   // a world canvas that turns to the eye

  // Matches width (0) or height (1) of a reference size in canvas units, or anything between. World canvases ignore it.
  void SetScaler(const Vector2& referenceSize, float matchHeight);
  float ScaleFactor() const;  // pixels per canvas unit

  int PointerOrder() const override { return Order; }
  std::vector<PointerHit> HitAll(const Vector2& pixel) const override;

  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  Vector2 _referenceSize{0};
  float _matchHeight = 0;
};

// The nearest canvas above an object, itself included, or none.
Canvas* CanvasOf(const SceneObject& object);

// Recomputes what has changed and hands it to drawing; the frame loop calls it once a frame.
void LayOutCanvases();

}  // namespace plom
