// Collects what the widgets of a canvas paint into few batches.
#pragma once

#include <vector>

#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

class Graphic;

class CanvasPainter {
 public:
  explicit CanvasPainter(bool isOverlay) : _isOverlay(isOverlay) {}

  // An object and everything below it.
  void Paint(SceneObject& object);
  std::vector<CanvasBatch> TakeBatches() { return std::move(_batches); }

 private:
  void PaintGraphic(const Graphic& graphic);
  void PaintMask(const Graphic& graphic, CanvasShader kind);
  void Add(CanvasBatch piece);

  std::vector<CanvasBatch> _batches;
  std::vector<std::vector<Rectangle>> _areas;  // of each batch's pieces
  bool _isOverlay;
  float _alpha = 1;
  int _maskDepth = 0;
  std::optional<Vector4> _clip;
};

}  // namespace plom
