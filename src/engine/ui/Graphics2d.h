// Everything that a canvas can draw: images, texts and triangles.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Canvas.h"
#include "Component.h"
#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

class Graphic : public Component {
 public:
  bool IsHittable = true;  // if false, touches pass through the graphic

  Colour Tint() const { return _tint; }
  void SetTint(Colour tint);
  void SetAlpha(float alpha) { SetTint(_tint.WithAlpha(alpha)); }
  // Sets a second tint for the state of a widget, such as pressed or disabled. Both tints are multiplied.
  void SetStateTint(Colour tint);
  Colour CombinedTint() const;
  const MaterialPtr& CustomMaterial() const { return _customMaterial; }
  void SetCustomMaterial(MaterialPtr material);

  // Makes the canvas paint again. All setters call this function.
  void Invalidate() { Object().MarkSubtreeChanged(); }
  // Adds triangles in canvas units, relative to the pivot. The area is the graphic's rectangle.
  virtual void Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const = 0;
  // Returns the area that Paint may cover. On overlays, Paint is not called if this area is not visible.
  virtual Rectangle PaintedArea(const Rectangle& area) const { return area; }
  virtual bool IsHitAt(const Vector2& localPoint) const;  // by default, true in its rectangle
  // Returns the size that the complete content needs. Texts return their width without wrapping, and their height at
  // the current width. Negative if the graphic has no preferred size.
  virtual Vector2 PreferredSize() const { return Vector2(-1); }

  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  Colour _tint = WHITE;
  Colour _stateTint = WHITE;
  MaterialPtr _customMaterial;
};

// Makes an object and all its children transparent, or disables them.
class CanvasGroup : public Component {
 public:
  bool Interactable = true;
  bool BlocksPointers = true;  // if false, touches pass through the object and its children

  float Alpha() const { return _alpha; }
  void SetAlpha(float alpha);
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  float _alpha = 1;
};

// Clips the object's children to its rectangle or, if ClipsToImageShape is true, to the shape of its image.
class Mask : public Component {
 public:
  bool ClipsToImageShape = false;
  bool ShowsOwnImage = true;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

struct Sprite {
  TexturePtr Image;
  Vector4 BorderPixels{0};  // left, bottom, right, top: these borders do not stretch
  float PixelsPerUnit = 1;

  bool operator==(const Sprite&) const = default;
};

class ImageGraphic : public Graphic {
 public:
  enum class FillMethod { None, Horizontal, Vertical, Radial };

  const Sprite& CurrentSprite() const { return _sprite; }
  void SetSprite(Sprite sprite);
  void SetTexture(TexturePtr texture) { SetSprite({std::move(texture)}); }
  // Shows only a part of the image: from the left, from the bottom, or a sector round the centre that starts at the
  // top.
  void SetFill(FillMethod method, float amount, bool clockwise = true);
  float FillAmount() const { return _fillAmount; }
  void SetPreserveAspect(bool preserve);
  void SetUvRectangle(const Rectangle& uv);

  void Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void PaintSlices(CanvasBatch& piece, const Rectangle& area) const;
  void PaintRadial(CanvasBatch& piece, const Rectangle& area) const;

  Sprite _sprite;
  FillMethod _fillMethod = FillMethod::None;
  float _fillAmount = 1;
  bool _isFillClockwise = true;
  bool _preservesAspect = false;
  Rectangle _uvRectangle{{0, 0}, {1, 1}};
};

class TextGraphic : public Graphic {
 public:
  const std::string& Text() const { return _text; }
  void SetText(std::string text);
  const TextFormat& Format() const { return _textFormat; }
  void SetFormat(TextFormat format);
  // Returns the layout of the text in a rectangle of this size. The layout is cached until the text, the format or the
  // size changes.
  const TextLayout& Layout(const Vector2& size) const;

  void Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const override;
  Rectangle PaintedArea(const Rectangle& area) const override;
  Vector2 PreferredSize() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  std::string _text;
  TextFormat _textFormat;
  mutable TextLayout _textLayout;
  mutable Vector2 _textLayoutSize{-1};
  mutable Vector2 _preferredSize{-1};
  mutable float _widthForPreferredSize = 0;
};

// Draws the triangles of SetTriangles, in canvas units relative to the pivot. If HitTest is set, this function decides
// whether a touch hits the graphic. Otherwise, touches hit the whole rectangle.
class MeshGraphic : public Graphic {
 public:
  std::function<bool(const Vector2& localPoint)> HitTest;
  void SetTriangles(std::vector<CanvasVertex> vertices, std::vector<std::uint32_t> indices, TexturePtr image = nullptr);

  void Paint(std::vector<CanvasBatch>& pieces, const Rectangle& area) const override;
  Rectangle PaintedArea(const Rectangle& area) const override;
  bool IsHitAt(const Vector2& localPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  std::vector<CanvasVertex> _vertices;
  std::vector<std::uint32_t> _indices;
  TexturePtr _image;
};

}  // namespace plom
