// Shows a part of some larger content, which the user scrolls by dragging. If the content fits, or does not scroll in
// the direction of a drag, the drag is left to the gestures of the objects above.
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
  bool Inertia = true;
  Ref<Scrollbar> HorizontalScrollbar, VerticalScrollbar;  // either may be null

  ScrollView();

  // Which part of the content is visible: from (0, 0) at its lower left end to (1, 1). The top of a list is (0, 1).
  Vector2 NormalisedPosition() const;
  void SetNormalisedPosition(const Vector2& position);
  // Lays out the content, and scrolls so that this part of it is at the upper left, or as near to there as possible.
  void ScrollTo(const RectTransform& entry);

  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  bool MayBegin() const override;
  bool IsSimultaneousByDefault(const Gesture& other) const override;

 private:
  void UpdateScrollbars();
  void Drag();
  void MoveContent(const Vector2& offset);
  Vector2 Overshoot() const;  // how far the content is beyond its end

  Vector2 _velocity{0};      // in canvas units per second
  bool _wasDragged = false;  // in this frame
};

}  // namespace plom
