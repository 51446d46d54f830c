// Opens and closes a panel: moves the panel's upper edge to one of several heights. The panel's lower anchor must be 0,
// without vertical offsets.
#pragma once

#include "RectTransform.h"
#include "Routine.h"

namespace plom {

enum class OccupiedArea { None, HalfOfScreen, SeventyFivePercents, FullScreen };

class UIAnimator : public Component {
 public:
  float FadeInSpeedInAnchorPoints = 1;  // ratio of the parent's height per second
  float FadeOutSpeedInPixels = 20;      // how far FadeOut() moves its target in each frame, in canvas units

  // Stores the current height of the panel as its full height. With hideObject, then reduces the panel's height to 0.
  void Initialize(bool hideObject);
  // Move the panel's upper edge up, so that the panel fills this area. Have no effect if the edge is higher already.
  // OccupiedArea::None moves the edge down instead, until the panel's height is 0.
  Routine FadeIn(OccupiedArea location);
  void FadeInInstantly(OccupiedArea location);
  // Move the target up until the y of its anchored position is `endpoint`. The target's pivot must be at the top.
  Routine FadeOut(Ref<RectTransform> target, float endpoint);
  void FadeOutInstantly(Ref<RectTransform> target, float endpoint);

 private:
  std::optional<float> UpperAnchorFor(OccupiedArea location) const;
  static Routine SlidePanelEdge(Ref<UIAnimator> animator, float endpoint, bool instantly);
  static Routine MoveTargetUp(Ref<UIAnimator> animator, Ref<RectTransform> target, float endpoint, bool instantly);

  float _fullScreenAnchor = 0;
  int _startedSlideCount = 0;  // each new movement of the edge ends the previous movement
  Ref<RectTransform> _panel;
  Vector2 _offsetMax{0}, _offsetMin{0};
};

}  // namespace plom
