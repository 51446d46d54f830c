/*
 * Draws a text as a flat mesh with one rectangle per glyph. Changes of text or format go through
 * RebuildMesh, which lays out the text without a box and renews mesh and bounds together.
 * AddToDrawList then only passes on the finished mesh.
 */
#include "Text3d.h"

#include "DrawList.h"

namespace plom {
namespace {

MeshPtr BuildMesh(const std::vector<Glyph>& glyphs, const Vector2& origin) {
  if (glyphs.empty()) return nullptr;
  MeshData data;
  for (const Glyph& glyph : glyphs) {
    const auto firstVertex = static_cast<std::uint32_t>(data.Positions.size());
    // The corners run clockwise, with x to the right and y up. The second glyph starts at vertex
    // 4, so its triangles are 4 5 6 and 4 6 7.
    for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)}) {
      data.Positions.emplace_back(glm::mix(glyph.Minimum, glyph.Maximum, corner) - origin, 0);
      data.Uv0.emplace_back(glm::mix(glyph.UvMinimum, glyph.UvMaximum, corner), 0, 0);
      data.Colours.push_back(glyph.Tint);
    }
    for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) data.Indices().push_back(firstVertex + index);
  }
  return std::make_shared<Mesh>(std::move(data));
}

}  // namespace

TextRenderer::TextRenderer() {
  SetSharedMaterial(std::make_shared<Material>("Text"));
  _format.Size = 0.2f;
  _format.Alignment = TextAlignment::Centre;
  _format.Wrap = false;
}

void TextRenderer::SetText(std::string text) {
  if (text == _text) return;
  _text = std::move(text);
  RebuildMesh();
}

void TextRenderer::SetFormat(TextFormat format) {
  _format = std::move(format);
  RebuildMesh();
}

// The alignment decides which point of the text is at the object's position: with TextAlignment::Centre, the text's
// centre.
void TextRenderer::RebuildMesh() {
  const TextLayout layout = LayOutText(_text, _format, Vector2(0));
  const Vector2 origin = AlignedPoint(_format.Alignment, layout.Size);
  _mesh = BuildMesh(layout.Glyphs, origin);
  // Shifted like the vertices: a centred text of 2 by 1 reaches from (-1, -0.5) to (1, 0.5).
  _bounds = {{-origin, 0}, {layout.Size - origin, 0}};
  MarkShapeChanged();
}

Bounds TextRenderer::TransformedBounds(const Matrix4& localToFrame) const { return _bounds.Transformed(localToFrame); }

void TextRenderer::AddToDrawList(DrawList& list) const {
  if (_mesh) list.Add(*this, *_mesh, Object().LocalToWorld());
}

void TextRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& rendererCopy = static_cast<TextRenderer&>(copy);
  rendererCopy._text = _text;
  rendererCopy._format = _format;
  // Gives the copy a mesh and bounds of its own, made from the copied text and format.
  rendererCopy.RebuildMesh();
}

}  // namespace plom
