#include "Graphics2d.h"

#include <numbers>

namespace plom {
namespace {

void AddQuad(CanvasBatch& piece, const Rectangle& area, const Rectangle& uv, Colour tint = WHITE) {
  if (area.Maximum.x <= area.Minimum.x || area.Maximum.y <= area.Minimum.y) return;
  const auto first = static_cast<std::uint32_t>(piece.Vertices.size());
  for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)})
    piece.Vertices.push_back(
        {Vector3(glm::mix(area.Minimum, area.Maximum, corner), 0), glm::mix(uv.Minimum, uv.Maximum, corner), tint});
  for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) piece.Indices.push_back(first + index);
}

Rectangle Fitted(const Rectangle& area, const Vector2& picture) {
  const Vector2 size = picture * std::min(area.Size().x / picture.x, area.Size().y / picture.y);
  return {area.Centre() - size / 2.0f, area.Centre() + size / 2.0f};
}

// How far an upright object's local height is from a border between pixels. Letters that stand on one are sharp.
float WayToWholePixel(const SceneObject& object, float localHeight) {
  const Matrix4& place = object.LocalToWorld();
  if (place[0][1] != 0 || place[1][1] <= 0) return 0;
  const float height = place[1][1] * localHeight + place[3][1];
  return (std::round(height) - height) / place[1][1];
}

// Of an upright object on the screen, in its own units; otherwise all of it.
Rectangle PartOnScreen(const SceneObject& object) {
  constexpr float FAR = std::numeric_limits<float>::max();
  const Matrix4& place = object.LocalToWorld();
  const Vector2 scale(place[0][0], place[1][1]), corner(place[3]);
  if (place[0][1] != 0 || place[1][0] != 0 || scale.x <= 0 || scale.y <= 0) return {Vector2(-FAR), Vector2(FAR)};
  return {-corner / scale, (ScreenSize() - corner) / scale};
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

Colour Graphic::ShownTint() const {
  return {_tint.R * _stateTint.R, _tint.G * _stateTint.G, _tint.B * _stateTint.B, _tint.A * _stateTint.A};
}

void Graphic::SetCustomMaterial(MaterialPtr material) {
  _material = std::move(material);
  Invalidate();
}

bool Graphic::Hits(const Vector2& localPoint) const {
  const auto* rect = Object().Get<RectTransform>();
  return rect && rect->LocalRectangle().Contains(localPoint);
}

void Graphic::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& graphic = static_cast<Graphic&>(copy);
  graphic.IsHittable = IsHittable;
  graphic._tint = _tint;
  graphic._material = _material;
}

void CanvasGroup::SetAlpha(float alpha) {
  if (alpha == _alpha) return;
  _alpha = alpha;
  Object().SubtreeChanged();
}

void CanvasGroup::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& group = static_cast<CanvasGroup&>(copy);
  group.Interactable = Interactable;
  group.BlocksPointers = BlocksPointers;
  group._alpha = _alpha;
}

void Mask::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<Mask&>(copy).UsesImageShape = UsesImageShape;
  static_cast<Mask&>(copy).ShowsOwnImage = ShowsOwnImage;
}

void ImageGraphic::SetSprite(Sprite sprite) {
  if (sprite == _sprite) return;
  _sprite = std::move(sprite);
  Invalidate();
}

void ImageGraphic::SetFill(FillMethod method, float amount, bool clockwise) {
  _fill = method;
  _fillAmount = std::clamp(amount, 0.0f, 1.0f);
  _clockwise = clockwise;
  Invalidate();
}

void ImageGraphic::SetPreserveAspect(bool preserve) {
  _preserveAspect = preserve;
  Invalidate();
}

void ImageGraphic::SetUvRectangle(const Rectangle& uv) {
  _uv = uv;
  Invalidate();
}

void ImageGraphic::Paint(std::vector<CanvasBatch>& pieces, const Rectangle& given) const {
  CanvasBatch piece;
  piece.Picture = _sprite.Image;
  const bool isFitted = _preserveAspect && _sprite.Image && _sprite.Image->Width() > 0 && _sprite.Image->Height() > 0;
  Rectangle area = isFitted ? Fitted(given, {_sprite.Image->Width(), _sprite.Image->Height()}) : given;
  Rectangle uv = _uv;
  switch (_fill) {
    case FillMethod::Radial: PaintRadial(piece, area); break;
    case FillMethod::Horizontal:
      area.Maximum.x = glm::mix(area.Minimum.x, area.Maximum.x, _fillAmount);
      uv.Maximum.x = glm::mix(uv.Minimum.x, uv.Maximum.x, _fillAmount);
      AddQuad(piece, area, uv);
      break;
    case FillMethod::Vertical:
      area.Maximum.y = glm::mix(area.Minimum.y, area.Maximum.y, _fillAmount);
      uv.Maximum.y = glm::mix(uv.Minimum.y, uv.Maximum.y, _fillAmount);
      AddQuad(piece, area, uv);
      break;
    case FillMethod::None:
      if (_sprite.Image && _sprite.BorderPixels != Vector4(0))
        PaintSlices(piece, area);
      else
        AddQuad(piece, area, uv);
  }
  pieces.push_back(std::move(piece));
}

void ImageGraphic::PaintSlices(CanvasBatch& piece, const Rectangle& area) const {
  const Vector2 pixels(_sprite.Image->Width(), _sprite.Image->Height());
  const Vector4 border = _sprite.BorderPixels / _sprite.PixelsPerUnit;
  // Borders that do not fit shrink together.
  const Vector2 fit =
      glm::min(Vector2(1), area.Size() / glm::max(Vector2(border.x + border.z, border.y + border.w), Vector2(1e-6f)));
  const std::array<Vector2, 4> places{area.Minimum, area.Minimum + Vector2(border.x, border.y) * fit,
                                      area.Maximum - Vector2(border.z, border.w) * fit, area.Maximum};
  const std::array<Vector2, 4> uvs{Vector2(0), Vector2(_sprite.BorderPixels.x, _sprite.BorderPixels.y) / pixels,
                                   1.0f - Vector2(_sprite.BorderPixels.z, _sprite.BorderPixels.w) / pixels, Vector2(1)};
  for (std::size_t y = 0; y < 3; ++y)
    for (std::size_t x = 0; x < 3; ++x)
      AddQuad(piece, {{places[x].x, places[y].y}, {places[x + 1].x, places[y + 1].y}},
              {{uvs[x].x, uvs[y].y}, {uvs[x + 1].x, uvs[y + 1].y}});
}

// A fan from the middle, starting at the top.
void ImageGraphic::PaintRadial(CanvasBatch& piece, const Rectangle& area) const {
  constexpr int STEPS = 64;
  const int steps = static_cast<int>(std::ceil(STEPS * _fillAmount));
  const auto at = [&](float share) {
    const float angle = 2 * std::numbers::pi_v<float> * share * (_clockwise ? 1.0f : -1.0f);
    Vector2 direction(std::sin(angle), std::cos(angle));
    direction /= std::max(std::abs(direction.x), std::abs(direction.y));  // out to the sides
    const Vector2 place = direction * 0.5f + 0.5f;
    return CanvasVertex{Vector3(glm::mix(area.Minimum, area.Maximum, place), 0),
                        glm::mix(_uv.Minimum, _uv.Maximum, place), WHITE};
  };
  piece.Vertices.push_back({Vector3(area.Centre(), 0), _uv.Centre(), WHITE});
  for (int i = 0; i <= steps; ++i) {
    piece.Vertices.push_back(at(std::min(static_cast<float>(i) / STEPS, _fillAmount)));
    const auto last = static_cast<std::uint32_t>(piece.Vertices.size()) - 1;
    if (i > 0) piece.Indices.insert(piece.Indices.end(), {0, last - 1, last});
  }
}

void ImageGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  auto& image = static_cast<ImageGraphic&>(copy);
  image._sprite = _sprite;
  image._fill = _fill;
  image._fillAmount = _fillAmount;
  image._clockwise = _clockwise;
  image._preserveAspect = _preserveAspect;
  image._uv = _uv;
}

void TextGraphic::SetText(std::string text) {
  if (text == _text) return;
  _text = std::move(text);
  _layoutSize = _preferred = Vector2(-1);
  Invalidate();
}

void TextGraphic::SetFormat(TextFormat format) {
  _format = std::move(format);
  _layoutSize = _preferred = Vector2(-1);
  Invalidate();
}

const TextLayout& TextGraphic::Layout(const Vector2& size) const {
  if (size != _layoutSize) {
    _layout = LayOutText(_text, _format, size);
    _layoutSize = size;
  }
  return _layout;
}

void TextGraphic::Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const {
  CanvasBatch piece;
  piece.Kind = CanvasShader::Text;
  const Canvas* canvas = CanvasOf(Object());
  const bool isOnScreen = canvas && canvas->IsScreenSpace();
  const Rectangle sight = PartOnScreen(Object());
  for (const Glyph& glyph : Layout(area.Size()).Glyphs) {
    const Vector2 corner =
        area.Minimum + Vector2(0, isOnScreen ? WayToWholePixel(Object(), area.Minimum.y + glyph.Baseline) : 0);
    const Rectangle place{corner + glyph.Minimum, corner + glyph.Maximum};
    if (!isOnScreen || sight.Overlaps(place))  // a record's text may be as long as a book
      AddQuad(piece, place, {glyph.UvMinimum, glyph.UvMaximum}, glyph.Tint);
  }
  pieces.push_back(std::move(piece));
}

Rectangle TextGraphic::PaintedArea(const Rectangle& area) const {
  const Vector2 margin = glm::max(Layout(area.Size()).Size - area.Size(), Vector2(0)) + _format.Size;
  return {area.Minimum - margin, area.Maximum + margin};
}

Vector2 TextGraphic::PreferredSize() const {
  const auto* rect = Object().Get<RectTransform>();
  const float width = _format.Wrap && rect ? rect->Size().x : 0;
  if (_preferred.x >= 0 && width == _preferredAtWidth) return _preferred;
  const Vector2 inOneLine = MeasureText(_text, _format, 0);
  _preferred = {inOneLine.x, width > 0 && width < inOneLine.x ? MeasureText(_text, _format, width).y : inOneLine.y};
  _preferredAtWidth = width;
  return _preferred;
}

void TextGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  static_cast<TextGraphic&>(copy)._text = _text;
  static_cast<TextGraphic&>(copy)._format = _format;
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
  piece.Picture = _image;
  piece.Vertices = _vertices;
  piece.Indices = _indices;
  pieces.push_back(std::move(piece));
}

bool MeshGraphic::Hits(const Vector2& localPoint) const {
  return HitTest ? HitTest(localPoint) : Graphic::Hits(localPoint);
}

void MeshGraphic::CopyTo(Component& copy, const CopyMap& map) const {
  Graphic::CopyTo(copy, map);
  auto& mesh = static_cast<MeshGraphic&>(copy);
  mesh.HitTest = HitTest;
  mesh._vertices = _vertices;
  mesh._indices = _indices;
  mesh._image = _image;
}

}  // namespace plom
