// Text in the scene, drawn from one distance-field atlas: sharp from 1 to 100 m, readable from the side -z.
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
  const TextFormat& Format() const { return _format; }  // sizes in metres
  void SetFormat(TextFormat format);
  // Multiplied with the format's tint.
  void SetColour(Colour colour) { OwnMaterial().SetMainColour(colour); }

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void LayOut();

  std::string _text;
  TextFormat _format;
  MeshPtr _mesh;  // none without letters
  Bounds _bounds;
};

}  // namespace plom
