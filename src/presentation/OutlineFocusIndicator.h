// Draws an outline round a placemark while the user aims at it. The farther away the placemark is, the thinner is the
// outline.
#pragma once

#include "ICursorState.h"
#include "Renderer.h"

namespace plom {

inline constexpr Colour OUTLINE_COLOUR{0, 1, 1, 1};  // no pipes or cables are drawn in this colour

class IFocusIndicator {
 public:
  virtual ~IFocusIndicator() = default;
  virtual bool IsOutlineHighlighted() const = 0;
  virtual void OnFocusIn() = 0;
  virtual void UnFocus() = 0;
  virtual void SetHighlightActive(bool isActive) = 0;  // isActive: the user's option to show outlines
};

// Draws an outline round each mesh of its object and the object's children.
class OutlineRenderer : public Renderer {
 public:
  OutlineRenderer();
  void SetWidth(float pixels) { OwnMaterial().SetFloat("_OutlineWidth", pixels); }

  Bounds TransformedBounds(const Matrix4& transform) const override;
  void AddToDrawList(DrawList& list) const override;

 protected:
  bool HasPublicShapeFields() const override { return true; }
};

class OutlineFocusIndicator : public Component, public IFocusIndicator {
 public:
  void Initialize(ICursorState& cursorState, bool isHighlightActive);
  bool IsOutlineHighlighted() const override { return static_cast<bool>(_outline); }
  void OnFocusIn() override;
  void UnFocus() override;
  void SetHighlightActive(bool isActive) override;
  // Returns the width of the outline on the screen, in tenths of a millimetre, for a placemark at this distance.
  static float CalculateOutlineWidth(float metres);

  void OnDisabled() override { UnFocus(); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void Show();
  void Hide();

  Ref<ICursorState> _cursor;
  Ref<OutlineRenderer> _outline;  // null while it is hidden
  bool _canHighlight = false;
  bool _isInFocus = false;
};

}  // namespace plom
