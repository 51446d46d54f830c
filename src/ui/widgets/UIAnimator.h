// Slides a panel's top edge between fixed stops. Its lower anchor must be 0, without vertical offsets.
#pragma once

#include "RectTransform.h"
#include "Routine.h"

namespace plom {

enum class OccupiedArea { None, HalfOfScreen, SeventyFivePercents, FullScreen };

class UIAnimator : public Component {
 public:
  float FadeInSpeedInAnchorPoints = 1;  // shares of the screen a second
  float FadeOutSpeedInPixels = 20;      // a frame

  // Remembers the panel as it stands: that is its full height.
  void Initialize(bool hideObject);
  // Upwards or, for None, down to nothing.
  Routine FadeIn(OccupiedArea location);
  void FadeInInstantly(OccupiedArea location);
  // Lifts something out of the screen, up to that anchored height. Its pivot must be at the top.
  Routine FadeOut(Ref<RectTransform> target, float endpoint);
  void FadeOutInstantly(Ref<RectTransform> target, float endpoint);

 private:
  std::optional<float> StopFor(OccupiedArea location) const;
  static Routine Slide(Ref<UIAnimator> animator, float endpoint, bool instantly);
  static Routine Lift(Ref<UIAnimator> animator, Ref<RectTransform> target, float endpoint, bool instantly);

  float _fullScreenAnchor = 0;
  int _slides = 0;
  Ref<RectTransform> _panel;
  Vector2 _offsetMax{0}, _offsetMin{0};
};

}  // namespace plom
