// Collects what the widgets of a canvas paint into few batches.
#pragma once

#include <vector>

#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

class Graphic;

// Where a batch has painted. Pieces that were added in a row lie near each other and are asked together first.
class PaintedArea {
 public:
  void Add(const Rectangle& piece);
  bool Overlaps(const Rectangle& piece) const;

 private:
  std::vector<Rectangle> _pieces, _groups;
};

// How far a graphic on an overlay may reach, in pixels.
Rectangle PaintedBoundsOf(const Graphic& graphic);

class CanvasPainter {
 public:
  explicit CanvasPainter(bool isOverlay) : _isOverlay(isOverlay) {}

  // An object and everything below it.
  void Paint(SceneObject& object);
  // What another painter has collected, and where on the screen it is seen.
  void Add(const std::vector<CanvasBatch>& batches, const Rectangle& area);
  std::vector<CanvasBatch> TakeBatches() { return std::move(_batches); }

 private:
  bool IsInSight(const Graphic& graphic) const;
  void PaintGraphic(const Graphic& graphic);
  // Without a shape, the object's rectangle cuts.
  void PaintMask(const SceneObject& object, const Graphic* shape, CanvasShader kind);
  void Add(CanvasBatch piece, const Rectangle& area);

  std::vector<CanvasBatch> _batches;
  std::vector<PaintedArea> _areas;  // of each batch
  bool _isOverlay;
  float _alpha = 1;
  int _maskDepth = 0;
  std::optional<Vector4> _clip;
};

}  // namespace plom
