#include "CanvasPainter.h"

#include "Widgets.h"

namespace plom {
namespace {

constexpr std::size_t MAX_BATCHES_SEARCHED = 64;
constexpr std::size_t PIECES_PER_GROUP = 16;  // a CoveredArea tests its pieces in groups of this size
constexpr float THIN_LINE_PIXELS = 3;         // thinner images are aligned to whole pixels

Rectangle BoundsOf(const std::vector<CanvasVertex>& vertices) {
  Rectangle area{Vector2(std::numeric_limits<float>::max()), Vector2(std::numeric_limits<float>::lowest())};
  for (const CanvasVertex& vertex : vertices)
    area = {glm::min(area.Minimum, Vector2(vertex.Position)), glm::max(area.Maximum, Vector2(vertex.Position))};
  return area;
}

bool IsMask(const CanvasBatch& batch) { return batch.Kind == CanvasShader::Mask || batch.Kind == CanvasShader::Unmask; }

bool CanShareBatch(const CanvasBatch& a, const CanvasBatch& b) {
  return a.Kind == b.Kind && a.Texture == b.Texture && a.CustomMaterial == b.CustomMaterial &&
         a.ClipPixels == b.ClipPixels && a.MaskDepth == b.MaskDepth;
}

Vector4 Intersection(const Vector4& a, const Vector4& b) {
  const Vector2 minimum = glm::max(Vector2(a), Vector2(b));
  const Vector2 maximum = glm::min(Vector2(a) + Vector2(a.z, a.w), Vector2(b) + Vector2(b.z, b.w));
  return {minimum, glm::max(maximum - minimum, Vector2(0))};
}

Rectangle Union(const Rectangle& a, const Rectangle& b) {
  return {glm::min(a.Minimum, b.Minimum), glm::max(a.Maximum, b.Maximum)};
}

// Aligns thin images to whole pixels, so that lines of equal width look the same everywhere.
void AlignThinLines(std::vector<CanvasVertex>& vertices) {
  const Rectangle area = BoundsOf(vertices);
  for (int axis = 0; axis < 2; ++axis) {
    const float axisSize = area.Size()[axis], axisStart = area.Minimum[axis];
    if (axisSize <= 0 || axisSize >= THIN_LINE_PIXELS) continue;
    const float alignedSize = std::max(1.0f, std::round(axisSize)), alignedStart = std::round(axisStart);
    for (CanvasVertex& vertex : vertices)
      vertex.Position[axis] = alignedStart + (vertex.Position[axis] - axisStart) / axisSize * alignedSize;
  }
}

// Returns the area that a graphic on an overlay may cover, in pixels.
Rectangle PaintedBoundsOf(const Graphic& graphic) {
  const Rectangle area = graphic.PaintedArea(RectOf(graphic.Object()).LocalRectangle());
  const Matrix4& localToWorld = graphic.Object().LocalToWorld();
  const Vector2 centre = Vector2(localToWorld * Vector4(area.Centre(), 0, 1));
  const Vector2 halfSize = area.Size() / 2.0f;
  const Vector2 halfSizePixels = glm::abs(Vector2(localToWorld[0])) * halfSize.x +
                                 glm::abs(Vector2(localToWorld[1])) * halfSize.y + THIN_LINE_PIXELS;
  return {centre - halfSizePixels, centre + halfSizePixels};
}

}  // namespace

void CoveredArea::Add(const Rectangle& pieceArea) {
  if (_pieceAreas.size() % PIECES_PER_GROUP == 0)
    _groupAreas.push_back(pieceArea);
  else
    _groupAreas.back() = Union(_groupAreas.back(), pieceArea);
  _pieceAreas.push_back(pieceArea);
}

bool CoveredArea::Overlaps(const Rectangle& pieceArea) const {
  for (std::size_t groupIndex = 0; groupIndex < _groupAreas.size(); ++groupIndex) {
    if (!_groupAreas[groupIndex].Overlaps(pieceArea)) continue;
    const std::size_t groupEnd = std::min((groupIndex + 1) * PIECES_PER_GROUP, _pieceAreas.size());
    for (std::size_t i = groupIndex * PIECES_PER_GROUP; i < groupEnd; ++i)
      if (_pieceAreas[i].Overlaps(pieceArea)) return true;
  }
  return false;
}

void CanvasPainter::Paint(SceneObject& object) {
  if (!object.IsActive() || object.IsBeingDestroyed()) return;
  if (const auto* canvas = object.Get<Canvas>(); canvas && !canvas->IsEnabled()) return;
  if (const auto* rect = object.Get<RectTransform>()) rect->PlaceObject();
  const float outerAlpha = _groupAlpha;
  const auto outerClip = _clipPixels;
  if (const auto* group = object.Get<CanvasGroup>(); group && group->IsEnabled()) _groupAlpha *= group->Alpha();
  const auto* graphic = object.Get<Graphic>();
  const auto* mask = object.Get<Mask>();
  const bool isMaskEnabled = mask && mask->IsEnabled();
  const bool isObjectVisible = _groupAlpha > 0 && !(_clipPixels && (_clipPixels->z <= 0 || _clipPixels->w <= 0));
  if (isObjectVisible) {
    if (graphic && graphic->IsEnabled() && (!isMaskEnabled || mask->ShowsOwnImage) && MayBeVisible(*graphic))
      PaintGraphic(*graphic);
    const Graphic* maskShape = isMaskEnabled && mask->ClipsToImageShape ? graphic : nullptr;
    const bool needsMaskBatches = isMaskEnabled && (maskShape || !_isOverlay);
    if (needsMaskBatches) {
      PaintMask(object, maskShape, CanvasShader::Mask);
      ++_maskDepth;
    } else if (isMaskEnabled) {
      const Rectangle area = RectOf(object).ScreenRectangle();
      const Vector4 maskClip(area.Minimum, area.Size());
      _clipPixels = _clipPixels ? Intersection(*_clipPixels, maskClip) : maskClip;
    }
    for (SceneObject* child : std::vector(object.Children())) Paint(*child);
    if (needsMaskBatches) {
      --_maskDepth;
      PaintMask(object, maskShape, CanvasShader::Unmask);
    }
  }
  _groupAlpha = outerAlpha;
  _clipPixels = outerClip;
}

// False if the graphic is outside the clip rectangle or, without a clip rectangle, outside the screen. Always true on
// world canvases.
bool CanvasPainter::MayBeVisible(const Graphic& graphic) const {
  if (!_isOverlay) return true;
  const Rectangle visibleArea =
      _clipPixels ? Rectangle{Vector2(*_clipPixels), Vector2(*_clipPixels) + Vector2(_clipPixels->z, _clipPixels->w)}
                  : Rectangle{{}, ScreenSize()};
  return visibleArea.Overlaps(PaintedBoundsOf(graphic));
}

void CanvasPainter::PaintGraphic(const Graphic& graphic) {
  std::vector<CanvasBatch> pieces;
  graphic.Paint(pieces, RectOf(graphic.Object()).LocalRectangle());
  const Matrix4& localToWorld = graphic.Object().LocalToWorld();
  const Colour tint = graphic.CombinedTint();
  for (CanvasBatch& piece : pieces) {
    if (piece.Indices.empty()) continue;
    for (CanvasVertex& vertex : piece.Vertices) {
      vertex.Position = Vector3(localToWorld * Vector4(vertex.Position, 1));
      vertex.Tint = {vertex.Tint.R * tint.R, vertex.Tint.G * tint.G, vertex.Tint.B * tint.B,
                     vertex.Tint.A * tint.A * _groupAlpha};
    }
    if (_isOverlay && piece.Kind == CanvasShader::Image) AlignThinLines(piece.Vertices);
    piece.CustomMaterial = graphic.CustomMaterial();
    piece.ClipPixels = _clipPixels;
    piece.MaskDepth = _maskDepth;
    const Rectangle area = BoundsOf(piece.Vertices);
    Add(std::move(piece), area);
  }
}

void CanvasPainter::PaintMask(const SceneObject& object, const Graphic* shape, CanvasShader kind) {
  static const ImageGraphic rectangleGraphic;
  std::vector<CanvasBatch> pieces;
  (shape ? *shape : rectangleGraphic).Paint(pieces, object.Get<RectTransform>()->LocalRectangle());
  for (CanvasBatch& piece : pieces) {
    for (CanvasVertex& vertex : piece.Vertices) {
      vertex.Position = object.ToWorld(vertex.Position);
      vertex.Tint = WHITE;
    }
    piece.Kind = kind;
    piece.ClipPixels = _clipPixels;
    piece.MaskDepth = _maskDepth;
    const Rectangle area = BoundsOf(piece.Vertices);
    Add(std::move(piece), area);
  }
}

void CanvasPainter::Add(const std::vector<CanvasBatch>& batches, const Rectangle& area) {
  for (const CanvasBatch& batch : batches) Add(batch, area);
}

// Adds the piece to a recent batch with the same texture and settings. Starts a new batch if there is no such batch,
// or if a mask or an overlapping batch was added after that batch. Masks always start a new batch.
void CanvasPainter::Add(CanvasBatch piece, const Rectangle& area) {
  const std::size_t firstSearchedBatch =
      _batches.size() > MAX_BATCHES_SEARCHED ? _batches.size() - MAX_BATCHES_SEARCHED : 0;
  for (std::size_t i = _batches.size(); i-- > firstSearchedBatch && !IsMask(piece);) {
    CanvasBatch& batch = _batches[i];
    if (IsMask(batch)) break;
    if (CanShareBatch(batch, piece)) {
      const auto firstVertex = static_cast<std::uint32_t>(batch.Vertices.size());
      batch.Vertices.insert(batch.Vertices.end(), piece.Vertices.begin(), piece.Vertices.end());
      for (const std::uint32_t index : piece.Indices) batch.Indices.push_back(firstVertex + index);
      _coveredAreas[i].Add(area);
      return;
    }
    if (_coveredAreas[i].Overlaps(area)) break;
  }
  _coveredAreas.emplace_back().Add(area);
  _batches.push_back(std::move(piece));
}

}  // namespace plom
