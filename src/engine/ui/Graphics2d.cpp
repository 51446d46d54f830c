#include "Graphics2d.h"

#include <numbers>

namespace plom {
namespace {

void AddQuad(CanvasBatch& piece, const Rectangle& area, const Rectangle& uv, Colour tint = WHITE) {
  if (area.Maximum.x <= area.Minimum.x || area.Maximum.y <= area.Minimum.y) return;
  const auto firstVertex = static_cast<std::uint32_t>(piece.Vertices.size());
  for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)})
    piece.Vertices.push_back(
        {Vector3(glm::mix(area.Minimum, area.Maximum, corner), 0), glm::mix(uv.Minimum, uv.Maximum, corner), tint});
  for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) piece.Indices.push_back(firstVertex + index);
}

Rectangle FitImageInto(const Rectangle& area, const Vector2& imageSize) {
  const Vector2 fittedSize = imageSize * std::min(area.Size().x / imageSize.x, area.Size().y / imageSize.y);
  return {area.Centre() - fittedSize / 2.0f, area.Centre() + fittedSize / 2.0f};
}

// Returns how far a baseline at this local y must move up to lie exactly between two rows of pixels, where its letters
// are sharp. In local units, negative for downwards, 0 if the object is rotated.
float OffsetToPixelBorder(const SceneObject& object, float localY) {
  const Matrix4& localToWorld = object.LocalToWorld();
  if (localToWorld[0][1] != 0 || localToWorld[1][1] <= 0) return 0;
  const float pixelY = localToWorld[1][1] * localY + localToWorld[3][1];
  return (std::round(pixelY) - pixelY) / localToWorld[1][1];
}

// Returns the part of the object's plane that is on the screen, in local units. If the object is rotated, returns an
// unlimited area.
Rectangle VisibleLocalArea(const SceneObject& object) {
  constexpr float UNLIMITED = std::numeric_limits<float>::max();
  const Matrix4& localToWorld = object.LocalToWorld();
  const Vector2 scale(localToWorld[0][0], localToWorld[1][1]), origin(localToWorld[3]);
  if (localToWorld[0][1] != 0 || localToWorld[1][0] != 0 || scale.x <= 0 || scale.y <= 0)
    return {Vector2(-UNLIMITED), Vector2(UNLIMITED)};
  return {-origin / scale, (ScreenSize() - origin) / scale};
}

}  // namespace

void Graphic::SetTint(Colour tint) {
  if (tint == _tint) return;
  _tint = tint;
  Invalidate();
}

void Graphic::SetStateTint(Colour tint) {
  if (tint == _stateTint) return;
  _stateTint = tint;
  Invalidate();
}

Colour Graphic::CombinedTint() const {
  return {_tint.R * _stateTint.R, _tint.G * _stateTint.G, _tint.B * _stateTint.B, _tint.A * _stateTint.A};
}

void Graphic::SetCustomMaterial(MaterialPtr material) {
  _customMaterial = std::move(material);
  Invalidate();
}

bool Graphic::IsHitAt(const Vector2& localPoint) const {
  const auto* rect = Object().Get<RectTransform>();
  return rect && rect->LocalRectangle().Contains(localPoint);
}

void Graphic::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& graphicCopy = static_cast<Graphic&>(copy);
  graphicCopy.IsHittable = IsHittable;
  graphicCopy._tint = _tint;
  graphicCopy._customMaterial = _customMaterial;
}

void CanvasGroup::SetAlpha(float alpha) {
  if (alpha == _alpha) return;
  _alpha = alpha;
  Object().MarkSubtreeChanged();
}

void CanvasGroup::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& groupCopy = static_cast<CanvasGroup&>(copy);
  groupCopy.Interactable = Interactable;
  groupCopy.BlocksPointers = BlocksPointers;
  groupCopy._alpha = _alpha;
}

void Mask::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<Mask&>(copy).ClipsToImageShape = ClipsToImageShape;
  static_cast<Mask&>(copy).ShowsOwnImage = ShowsOwnImage;
}

void ImageGraphic::SetSprite(Sprite sprite) {
  if (sprite == _sprite) return;
  _sprite = std::move(sprite);
  Invalidate();
}

void ImageGraphic::SetFill(FillMethod method, float amount, bool clockwise) {
  _fillMethod = method;
  _fillAmount = std::clamp(amount, 0.0f, 1.0f);
  _isFillClockwise = clockwise;
  Invalidate();
}

void ImageGraphic::SetPreserveAspect(bool preserve) {
  _preservesAspect = preserve;
  Invalidate();
}

void ImageGraphic::SetUvRectangle(const Rectangle& uv) {
  _uvRectangle = uv;
  Invalidate();
}

void ImageGraphic::Paint(std::vector<CanvasBatch>& pieces, const Rectangle& fullArea) const {
  CanvasBatch piece;
  piece.Texture = _sprite.Image;
  const bool keepsAspectRatio =
      _preservesAspect && _sprite.Image && _sprite.Image->Width() > 0 && _sprite.Image->Height() > 0;
  Rectangle imageArea =
      keepsAspectRatio ? FitImageInto(fullArea, {_sprite.Image->Width(), _sprite.Image->Height()}) : fullArea;
  Rectangle uv = _uvRectangle;
  switch (_fillMethod) {
    case FillMethod::Radial: PaintRadial(piece, imageArea); break;
    case FillMethod::Horizontal:
      imageArea.Maximum.x = glm::mix(imageArea.Minimum.x, imageArea.Maximum.x, _fillAmount);
      uv.Maximum.x = glm::mix(uv.Minimum.x, uv.Maximum.x, _fillAmount);
      AddQuad(piece, imageArea, uv);
      break;
    case FillMethod::Vertical:
      imageArea.Maximum.y = glm::mix(imageArea.Minimum.y, imageArea.Maximum.y, _fillAmount);
      uv.Maximum.y = glm::mix(uv.Minimum.y, uv.Maximum.y, _fillAmount);
      AddQuad(piece, imageArea, uv);
      break;
    case FillMethod::None:
      if (_sprite.Image && _sprite.BorderPixels != Vector4(0))
        PaintSlices(piece, imageArea);
      else
        AddQuad(piece, imageArea, uv);
  }
  pieces.push_back(std::move(piece));
}

void ImageGraphic::PaintSlices(CanvasBatch& piece, const Rectangle& area) const {
  const Vector2 imageSize(_sprite.Image->Width(), _sprite.Image->Height());
  const Vector4 border = _sprite.BorderPixels / _sprite.PixelsPerUnit;
  // If two opposite borders do not fit into the area, both shrink by the same ratio.
  const Vector2 shrinkRatio =
      glm::min(Vector2(1), area.Size() / glm::max(Vector2(border.x + border.z, border.y + border.w), Vector2(1e-6f)));
  const std::array<Vector2, 4> positions{area.Minimum, area.Minimum + Vector2(border.x, border.y) * shrinkRatio,
                                         area.Maximum - Vector2(border.z, border.w) * shrinkRatio, area.Maximum};
  const std::array<Vector2, 4> uvs{Vector2(0), Vector2(_sprite.BorderPixels.x, _sprite.BorderPixels.y) / imageSize,
                                   1.0f - Vector2(_sprite.BorderPixels.z, _sprite.BorderPixels.w) / imageSize,
                                   Vector2(1)};
  for (std::size_t y = 0; y < 3; ++y)
    for (std::size_t x = 0; x < 3; ++x)
      AddQuad(piece, {{positions[x].x, positions[y].y}, {positions[x + 1].x, positions[y + 1].y}},
              {{uvs[x].x, uvs[y].y}, {uvs[x + 1].x, uvs[y + 1].y}});
}

// Paints a sector of the image, as triangles round its centre. The sector starts at the top.
void ImageGraphic::PaintRadial(CanvasBatch& piece, const Rectangle& area) const {
  constexpr int STEPS_PER_TURN = 64;
  const int stepCount = static_cast<int>(std::ceil(STEPS_PER_TURN * _fillAmount));
  const auto vertexAt = [&](float turnRatio) {
    const float angle = 2 * std::numbers::pi_v<float> * turnRatio * (_isFillClockwise ? 1.0f : -1.0f);
    Vector2 direction(std::sin(angle), std::cos(angle));
    direction /= std::max(std::abs(direction.x), std::abs(direction.y));  // extends the vector to the edge of a square
    const Vector2 positionInSquare = direction * 0.5f + 0.5f;
    return CanvasVertex{Vector3(glm::mix(area.Minimum, area.Maximum, positionInSquare), 0),
                        glm::mix(_uvRectangle.Minimum, _uvRectangle.Maximum, positionInSquare), WHITE};
  };
  piece.Vertices.push_back({Vector3(area.Centre(), 0), _uvRectangle.Centre(), WHITE});
  for (int i = 0; i <= stepCount; ++i) {
    piece.Vertices.push_back(vertexAt(std::min(static_cast<float>(i) / STEPS_PER_TURN, _fillAmount)));
    const auto lastVertex = static_cast<std::uint32_t>(piece.Vertices.size()) - 1;
    if (i > 0) piece.Indices.insert(piece.Indices.end(), {0, lastVertex - 1, lastVertex});
  }
}

void ImageGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  auto& graphicCopy = static_cast<ImageGraphic&>(copy);
  graphicCopy._sprite = _sprite;
  graphicCopy._fillMethod = _fillMethod;
  graphicCopy._fillAmount = _fillAmount;
  graphicCopy._isFillClockwise = _isFillClockwise;
  graphicCopy._preservesAspect = _preservesAspect;
  graphicCopy._uvRectangle = _uvRectangle;
}

void TextGraphic::SetText(std::string text) {
  if (text == _text) return;
  _text = std::move(text);
  _textLayoutSize = _preferredSize = Vector2(-1);
  Invalidate();
}

void TextGraphic::SetFormat(TextFormat format) {
  _textFormat = std::move(format);
  _textLayoutSize = _preferredSize = Vector2(-1);
  Invalidate();
}

const TextLayout& TextGraphic::Layout(const Vector2& size) const {
  if (size != _textLayoutSize) {
    _textLayout = LayOutText(_text, _textFormat, size);
    _textLayoutSize = size;
  }
  return _textLayout;
}

void TextGraphic::Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const {
  CanvasBatch piece;
  piece.Kind = CanvasShader::Text;
  const Canvas* canvas = CanvasOf(Object());
  const bool isScreenSpace = canvas && canvas->IsScreenSpace();
  const Rectangle visibleArea = VisibleLocalArea(Object());
  for (const Glyph& glyph : Layout(area.Size()).Glyphs) {
    const Vector2 glyphOrigin =
        area.Minimum + Vector2(0, isScreenSpace ? OffsetToPixelBorder(Object(), area.Minimum.y + glyph.Baseline) : 0);
    const Rectangle glyphArea{glyphOrigin + glyph.Minimum, glyphOrigin + glyph.Maximum};
    if (!isScreenSpace || visibleArea.Overlaps(glyphArea))  // skips letters outside the screen: texts may be long
      AddQuad(piece, glyphArea, {glyph.UvMinimum, glyph.UvMaximum}, glyph.Tint);
  }
  pieces.push_back(std::move(piece));
}

Rectangle TextGraphic::PaintedArea(const Rectangle& area) const {
  const Vector2 margin = glm::max(Layout(area.Size()).Size - area.Size(), Vector2(0)) + _textFormat.Size;
  return {area.Minimum - margin, area.Maximum + margin};
}

Vector2 TextGraphic::PreferredSize() const {
  const auto* rect = Object().Get<RectTransform>();
  const float wrapWidth = _textFormat.Wrap && rect ? rect->Size().x : 0;
  if (_preferredSize.x >= 0 && wrapWidth == _widthForPreferredSize) return _preferredSize;
  const Vector2 unwrappedSize = MeasureText(_text, _textFormat, 0);
  _preferredSize = {unwrappedSize.x, wrapWidth > 0 && wrapWidth < unwrappedSize.x
                                         ? MeasureText(_text, _textFormat, wrapWidth).y
                                         : unwrappedSize.y};
  _widthForPreferredSize = wrapWidth;
  return _preferredSize;
}

void TextGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  static_cast<TextGraphic&>(copy)._text = _text;
  static_cast<TextGraphic&>(copy)._textFormat = _textFormat;
}

void MeshGraphic::SetTriangles(std::vector<CanvasVertex> vertices, std::vector<std::uint32_t> indices,
                               TexturePtr image) {
  _vertices = std::move(vertices);
  _indices = std::move(indices);
  _image = std::move(image);
  Invalidate();
}

Rectangle MeshGraphic::PaintedArea(const Rectangle&) const {
  Rectangle area{Vector2(std::numeric_limits<float>::max()), Vector2(std::numeric_limits<float>::lowest())};
  for (const CanvasVertex& vertex : _vertices)
    area = {glm::min(area.Minimum, Vector2(vertex.Position)), glm::max(area.Maximum, Vector2(vertex.Position))};
  return area;
}

void MeshGraphic::Paint(std::vector<CanvasBatch>& pieces, const Rectangle&) const {
  CanvasBatch piece;
  piece.Texture = _image;
  piece.Vertices = _vertices;
  piece.Indices = _indices;
  pieces.push_back(std::move(piece));
}

bool MeshGraphic::IsHitAt(const Vector2& localPoint) const {
  return HitTest ? HitTest(localPoint) : Graphic::IsHitAt(localPoint);
}

void MeshGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  auto& graphicCopy = static_cast<MeshGraphic&>(copy);
  graphicCopy.HitTest = HitTest;
  graphicCopy._vertices = _vertices;
  graphicCopy._indices = _indices;
  graphicCopy._image = _image;
}

}  // namespace plom
