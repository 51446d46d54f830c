// Collects everything that the widgets of a canvas paint, in as few batches as possible.
#pragma once

#include <vector>

#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

class Graphic;

// The area that a batch covers. To be fast, Overlaps first tests the bounds of groups of pieces, and then only the
// pieces in the groups that overlap. Pieces that are added one after another are usually close together.
class CoveredArea {
 public:
  void Add(const Rectangle& pieceArea);
  bool Overlaps(const Rectangle& pieceArea) const;

 private:
  std::vector<Rectangle> _pieceAreas, _groupAreas;
};

class CanvasPainter {
 public:
  explicit CanvasPainter(bool isOverlay) : _isOverlay(isOverlay) {}

  // Paints an object and all its children.
  void Paint(SceneObject& object);
  // Adds the batches of another painter, which cover this area of the screen.
  void Add(const std::vector<CanvasBatch>& batches, const Rectangle& area);
  std::vector<CanvasBatch> TakeBatches() { return std::move(_batches); }

 private:
  bool MayBeVisible(const Graphic& graphic) const;
  void PaintGraphic(const Graphic& graphic);
  // Paints a mask of this shape, or removes it if the kind is Unmask. If the shape is null, the mask is the object's
  // rectangle.
  void PaintMask(const SceneObject& object, const Graphic* shape, CanvasShader kind);
  void Add(CanvasBatch piece, const Rectangle& area);

  std::vector<CanvasBatch> _batches;
  std::vector<CoveredArea> _coveredAreas;  // one for each batch
  bool _isOverlay;
  float _groupAlpha = 1;
  int _maskDepth = 0;
  std::optional<Vector4> _clipPixels;
};

}  // namespace plom
