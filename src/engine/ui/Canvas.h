// A surface for widgets. Later siblings draw on top. A canvas below another one keeps its own rectangle and is drawn in
// its place among its siblings, with the settings of the outer one; disabled, it hides what lies on it.
#pragma once

#include <memory>

#include "Camera.h"
#include "Component.h"
#include "Gestures.h"
#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

enum class CanvasKind {
  Overlay,  // over everything; world units are pixels, origin bottom left
  Camera,   // laid out like an overlay, drawn beneath those
  World     // stands in the scene in metres, depth-tested, hit through the camera
};

class Canvas : public Component, public IPointerSurface {
 public:
  CanvasKind Kind = CanvasKind::Overlay;
  int Order = 0;             // higher is nearer to the user; of equal ones, the last to be shown
  Ref<Camera> RenderCamera;  // of a camera or world canvas; none: the main one
  bool FacesCamera = false;  // a world canvas that turns to the eye

  Canvas* Around() const;  // the one that this one lies on, or none

  // Matches width (0) or height (1) of a reference size in canvas units, or anything between. World canvases ignore it.
  void SetScaler(const Vector2& referenceSize, float matchHeight);
  float ScaleFactor() const;  // pixels per canvas unit
  bool FillsScreen() const { return Kind != CanvasKind::World && !Around(); }
  bool IsScreenSpace() const;                                        // not in the world, whatever it lies on
  Vector2 UnitSize() const { return ScreenSize() / ScaleFactor(); }  // of one that fills the screen

  Vector2 ToPixels(const Vector3& worldPoint) const;
  float DistanceMetres() const;  // from the eye; 0 for one that fills the screen
  int PointerOrder() const override;
  std::vector<PointerHit> HitAll(const Vector2& pixel) const override;

  void PlaceObject() const;
  // Paints again when something has changed since; returns what to draw.
  const std::shared_ptr<const CanvasDrawing>& Draw();

  void OnCreated() override;
  void OnFirstFrame() override { PlaceObject(); }
  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  const Camera* Eye() const;
  int DrawingOrder() const;

  Vector2 _referenceSize{0};
  float _matchHeight = 0;
  std::shared_ptr<const CanvasDrawing> _drawing;
  std::uint32_t _drawnVersion = 0;
  std::uint64_t _drawnPlacement = 0;
  Vector2 _drawnScreen{0};
};

// The nearest canvas above an object, itself included, or none.
Canvas* CanvasOf(const SceneObject& object);

// Lays out the widgets below an object now; the frame loop does it before drawing.
void LayOutNow(SceneObject& object);

// Lays out and paints what has changed on all canvases; hand the result to DrawFrame.
std::vector<std::shared_ptr<const CanvasDrawing>> PaintCanvases();

}  // namespace plom
