// Shows a part of some larger content, which the user scrolls by dragging. If the content cannot scroll in the
// direction of a drag, other gestures can handle the drag.
#pragma once

#include "Gestures.h"
#include "RectTransform.h"
#include "Scrollbar.h"

namespace plom {

class ScrollView : public TransformGesture {
 public:
  Ref<RectTransform> Viewport;
  Ref<RectTransform> Content;
  bool Horizontal = false;
  bool Vertical = true;
  bool HasInertia = true;
  Ref<Scrollbar> HorizontalScrollbar, VerticalScrollbar;  // either may be null

  ScrollView();

  // The scroll position, from (0, 0) at the lower left end of the content to (1, 1) at the upper right end. At the top
  // of a list, it is (0, 1).
  Vector2 NormalisedPosition() const;
  void SetNormalisedPosition(const Vector2& position);
  // Lays out the content, then scrolls until this entry is at the upper left, or as near to that corner as possible.
  void ScrollTo(const RectTransform& entry);

  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  bool MayBegin() const override;
  bool IsSimultaneousByDefault(const Gesture& other) const override;

 private:
  void UpdateScrollbars();
  void ScrollByDrag();
  void MoveContent(const Vector2& offset);
  Vector2 Overshoot() const;  // how far the content is scrolled beyond its end, in canvas units

  Vector2 _velocity{0};      // in canvas units per second
  bool _wasDragged = false;  // in this frame
};

}  // namespace plom
