// The rectangle of a widget on a canvas.
//   size = parent size × (anchorMax − anchorMin) + sizeDelta
//   offsetMin = anchoredPosition − sizeDelta × pivot;  offsetMax = anchoredPosition + sizeDelta × (1 − pivot)
// All values are in canvas units, and are up to date even before the first drawing. Setting the position of the object
// works as well: it changes the anchored position.
#pragma once

#include <array>
#include <optional>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

struct Rectangle {
  Vector2 Minimum{0};
  Vector2 Maximum{0};
  Vector2 Size() const { return Maximum - Minimum; }
  Vector2 Centre() const { return (Minimum + Maximum) / 2.0f; }
  bool Contains(const Vector2& point) const;
  bool Overlaps(const Rectangle& other) const {
    return Minimum.x < other.Maximum.x && Minimum.y < other.Maximum.y && Maximum.x > other.Minimum.x &&
           Maximum.y > other.Minimum.y;
  }
};

class RectTransform : public Component {
 public:
  Vector2 AnchorMin() const { return _anchorMin; }
  Vector2 AnchorMax() const { return _anchorMax; }
  Vector2 Pivot() const { return _pivot; }
  Vector2 AnchoredPosition() const { return _anchoredPosition; }
  Vector2 SizeDelta() const { return _sizeDelta; }
  Vector2 OffsetMin() const;
  Vector2 OffsetMax() const;

  // All setters return *this, so that calls can be chained.
  RectTransform& SetAnchors(const Vector2& minimum, const Vector2& maximum);
  RectTransform& SetPivot(const Vector2& pivot);
  RectTransform& SetAnchoredPosition(const Vector2& position);
  RectTransform& SetSizeDelta(const Vector2& size);
  RectTransform& SetOffsetMin(const Vector2& offset);
  RectTransform& SetOffsetMax(const Vector2& offset);
  // Only for layouts. Unlike SetSizeDelta, this function does not change SizeBeforeLayout.
  RectTransform& SetSizeByLayout(const Vector2& size);
  const Vector2& SizeBeforeLayout() const { return _sizeBeforeLayout; }
  // Fills the parent except for these margins.
  RectTransform& FillParent(float left = 0, float bottom = 0, float right = 0, float top = 0);
  // Sets a fixed size, and puts the rectangle at a point of the parent, from (0, 0) at the bottom left to (1, 1) at the
  // top right. The same point of this rectangle becomes its pivot.
  RectTransform& PlaceAtAnchor(const Vector2& anchor, const Vector2& size, const Vector2& offset = Vector2(0));

  Vector2 Size() const;
  Rectangle LocalRectangle() const;  // relative to the pivot
  // The four corners in the world: bottom left, top left, top right, bottom right. On overlay canvases, the unit is a
  // pixel.
  std::array<Vector3, 4> WorldCorners() const;
  Rectangle ScreenRectangle() const;  // in pixels, on every kind of canvas

  void OnObjectPlaced() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // Both functions update the position of the object. PlaceWithParents updates the positions of all ancestors first.
  // WorldCorners and ScreenRectangle call PlaceWithParents themselves.
  void PlaceWithParents() const;
  void PlaceObject() const;

 private:
  RectTransform& SetOffsets(const Vector2& minimum, const Vector2& maximum);
  RectTransform& PlaceAndMarkChanged();
  void PlaceChildren() const;
  const RectTransform* ParentRect() const;
  Vector2 AnchorPoint(const RectTransform& parent) const;

  Vector2 _anchorMin{0.5f};
  Vector2 _anchorMax{0.5f};
  Vector2 _pivot{0.5f};
  Vector2 _anchoredPosition{0};
  Vector2 _sizeDelta{100};
  Vector2 _sizeBeforeLayout{100};
  // The anchor in the parent's frame at the last update of the position. std::nullopt if an update is necessary.
  mutable std::optional<Vector2> _anchorAtLastPlacement;
  mutable bool _isPlacingObject = false;
};

// Returns the RectTransform of an object, and adds it if there is none.
RectTransform& RectOf(SceneObject& object);

}  // namespace plom
