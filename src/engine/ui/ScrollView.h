// A window on something larger, moved by dragging. What it cannot follow, because it fits or does not scroll that way,
// it leaves to what lies around it.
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
  Ref<Scrollbar> HorizontalScrollbar, VerticalScrollbar;  // show the part that is seen; one that is taken off rests

  ScrollView();

  // 0 to 1 from the lower left; (0, 1) is the top of a list.
  Vector2 NormalisedPosition() const;
  void SetNormalisedPosition(const Vector2& position);
  // Lays the list out and brings something on it to the window's upper left corner, as far as the list goes.
  void ScrollTo(const RectTransform& entry);

  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  bool MayBegin() const override;
  bool IsSimultaneousByDefault(const Gesture& other) const override;

 private:
  void ShowPosition();
  void Drag();
  void MoveContent(const Vector2& offset);
  Vector2 Overshoot() const;  // how far the content has left its window

  Vector2 _velocity{0};     // canvas units a second
  bool _isDragged = false;  // in this frame
};

}  // namespace plom
