// Outlines a placemark while the eye rests on it: thinner the farther away it is.
#pragma once

#include "ICursorState.h"
#include "Renderer.h"

namespace plom {

inline constexpr Colour OUTLINE_COLOUR{0, 1, 1, 1};  // in which no trade draws its pipes

class IFocusIndicator {
 public:
  virtual ~IFocusIndicator() = default;
  virtual bool IsOutlineHighlighted() const = 0;
  virtual void OnFocusIn() = 0;
  virtual void UnFocus() = 0;
  virtual void SetHighlightActive(bool isActive) = 0;  // whether there are outlines at all
};

// Draws one line around each mesh of the object, as long as it is there.
class OutlineRenderer : public Renderer {
 public:
  OutlineRenderer();
  void SetWidth(float pixels) { OwnMaterial().SetFloat("_OutlineWidth", pixels); }

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;

 protected:
  bool HasUntrackedFields() const override { return true; }
};

class OutlineFocusIndicator : public Component, public IFocusIndicator {
 public:
  void Initialize(ICursorState& cursorState, bool isHighlightActive);
  bool IsOutlineHighlighted() const override { return static_cast<bool>(_outline); }
  void OnFocusIn() override;
  void UnFocus() override;
  void SetHighlightActive(bool isActive) override;
  // Of an outline for what the eye meets so many metres away; tenths of a millimetre of the screen.
  static float CalculateOutlineWidth(float metres);

  void OnDisabled() override { UnFocus(); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void Show();
  void Hide();

  Ref<ICursorState> _cursor;
  Ref<OutlineRenderer> _outline;  // while it is shown
  bool _canHighlight = false;
  bool _isInFocus = false;
};

}  // namespace plom
