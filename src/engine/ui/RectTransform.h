// The rectangle of a widget on a canvas.
//   size = parent size × (anchorMax − anchorMin) + sizeDelta
//   offsetMin = anchoredPosition − sizeDelta × pivot;  offsetMax = anchoredPosition + sizeDelta × (1 − pivot)
// Units are the canvas's; everything can be read before anything is drawn. A position that is given to the object
// itself counts, too: the anchored position follows it.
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

  // Each returns this, so that a builder reads as one sentence.
  RectTransform& SetAnchors(const Vector2& minimum, const Vector2& maximum);
  RectTransform& SetPivot(const Vector2& pivot);
  RectTransform& SetAnchoredPosition(const Vector2& position);
  RectTransform& SetSizeDelta(const Vector2& size);
  RectTransform& SetOffsetMin(const Vector2& offset);
  RectTransform& SetOffsetMax(const Vector2& offset);
  // For layouts: the size given by hand stays what the object wishes for.
  RectTransform& SetSizeByLayout(const Vector2& size);
  const Vector2& SizeBeforeLayout() const { return _wishedSize; }
  // Fills the parent but for these margins.
  RectTransform& Stretch(float left = 0, float bottom = 0, float right = 0, float top = 0);
  // A fixed size at one point of the parent: (0, 0) bottom left, (1, 1) top right; the pivot is the same point.
  RectTransform& Place(const Vector2& anchor, const Vector2& size, const Vector2& offset = Vector2(0));

  Vector2 Size() const;
  Rectangle LocalRectangle() const;  // about the pivot
  // The four corners in world units, bottom left, top left, top right, bottom right; on overlay canvases these are
  // pixels.
  std::array<Vector3, 4> WorldCorners() const;
  Rectangle ScreenRectangle() const;  // pixels, whatever the canvas

  void OnObjectPlaced() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // Brings the object's position up to date, from the canvas down; reading corners does it by itself.
  void PlaceWithParents() const;
  void PlaceObject() const;

 private:
  RectTransform& SetOffsets(const Vector2& minimum, const Vector2& maximum);
  RectTransform& Changed();
  void PlaceChildren() const;
  const RectTransform* ParentRect() const;
  Vector2 AnchorPoint(const RectTransform& parent) const;

  Vector2 _anchorMin{0.5f};
  Vector2 _anchorMax{0.5f};
  Vector2 _pivot{0.5f};
  Vector2 _anchoredPosition{0};
  Vector2 _sizeDelta{100};
  Vector2 _wishedSize{100};
  // The anchor in the parent's frame when the object was placed. None: it has yet to be.
  mutable std::optional<Vector2> _placedAt;
  mutable bool _isPlacing = false;
};

// The rectangle of an object; added when it has none.
RectTransform& RectOf(SceneObject& object);

}  // namespace plom
