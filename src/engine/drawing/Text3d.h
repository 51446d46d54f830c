// Draws text in the scene. It is sharp at distances from 1 to 100 m, and readable from its -z side.
#pragma once

#include <string>

#include "Renderer.h"
#include "TextLayout.h"

namespace plom {

class TextRenderer : public Renderer {
 public:
  TextRenderer();
  const std::string& Text() const { return _text; }
  void SetText(std::string text);
  const TextFormat& Format() const { return _format; }  // its sizes are in metres
  void SetFormat(TextFormat format);
  // Sets a colour that is multiplied with the format's tint.
  void SetColour(Colour colour) { OwnMaterial().SetMainColour(colour); }

  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  void AddToDrawList(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void RebuildMesh();

  std::string _text;
  TextFormat _format;
  MeshPtr _mesh;  // null if there are no visible letters
  Bounds _bounds;
};

}  // namespace plom
