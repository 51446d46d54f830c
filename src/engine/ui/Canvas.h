// A surface for widgets. Later siblings are drawn in front of earlier ones. A canvas inside another canvas keeps its
// own rectangle, uses the settings of the outer canvas and is drawn in order with its siblings. If a canvas is
// disabled, its widgets are hidden.
#pragma once

#include <memory>

#include "Camera.h"
#include "Component.h"
#include "Gestures.h"
#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

enum class CanvasKind {
  Overlay,  // in front of everything; positions are in pixels from the bottom left of the screen
  Camera,   // like Overlay, but behind all overlays
  World     // an object in the scene, in metres; the depth test applies, and touches hit it along a ray from the camera
};

class Canvas : public Component, public IPointerSurface {
 public:
  CanvasKind Kind = CanvasKind::Overlay;
  int Order = 0;             // higher orders are in front; if equal, the nearest canvas, or else the last one shown
  Ref<Camera> RenderCamera;  // only for world canvases; null for the main camera
  bool FacesCamera = false;  // if true, a world canvas always turns to the camera

  Canvas* ParentCanvas() const;  // the canvas that contains this one, or null

  // Scales the canvas so that the screen has the reference width (if heightWeight is 0) or the reference height (if
  // heightWeight is 1), in canvas units. Values between 0 and 1 give a mixture. World canvases and inner canvases
  // ignore these values.
  void SetReferenceSize(const Vector2& referenceSize, float heightWeight);
  float ScaleFactor() const;  // pixels per canvas unit
  bool FillsScreen() const { return Kind != CanvasKind::World && !ParentCanvas(); }
  bool IsScreenSpace() const;  // false for world canvases and all canvases in them
  Vector2 SizeInUnits() const { return ScreenSize() / ScaleFactor(); }  // only for canvases that fill the screen

  Vector2 ToPixels(const Vector3& worldPoint) const;
  float DistanceMetres() const;  // from the camera; 0 if the canvas fills the screen
  int PointerOrder() const override;
  std::vector<PointerHit> FindHits(const Vector2& pixel) const override;

  void PlaceObject() const;  // fits the canvas to the screen, or turns it to the camera if FacesCamera is true
  // Returns the drawing of this canvas, or of the outermost canvas that contains it. Paints again only after changes.
  const std::shared_ptr<const CanvasDrawing>& Draw();

  void OnCreated() override;
  void OnFirstFrame() override { PlaceObject(); }
  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  const Camera* CurrentCamera() const;
  int DrawingOrder() const;

  Vector2 _referenceSize{0};
  float _heightWeight = 0;
  std::shared_ptr<const CanvasDrawing> _drawing;
  std::uint32_t _drawnSubtreeVersion = 0;
  std::uint64_t _drawnPlacementVersion = 0;
  Vector2 _drawnScreenSize{0};
};

// Returns the canvas on this object or on its nearest ancestor that has one, or null.
Canvas* CanvasOf(const SceneObject& object);

// Lays out the widgets below an object at once. Without this call, they are laid out before the next drawing.
void LayOutNow(SceneObject& object);

// Returns the drawings of all canvases for DrawFrame. Lays out and paints again only the canvases that have changed.
std::vector<std::shared_ptr<const CanvasDrawing>> PaintCanvases();

}  // namespace plom
