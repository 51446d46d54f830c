// Keeps a canvas's content clear of notches and system bars.
#pragma once

#include "Colour.h"
#include "RectTransform.h"
#include "Screen.h"

namespace plom {

class CanvasSafeArea : public Component {
 public:
  static constexpr int OFFSET_NORMAL_SCREEN = 24;  // canvas units
  static constexpr int OFFSET_NOTCHED_LANDSCAPE_SCREEN = 24;
  Ref<RectTransform> SafeAreaRect;

  void OnFirstFrame() override { OnEveryFrame(); }
  void OnEveryFrame() override;

 private:
  void Apply() const;
  std::optional<PixelRectangle> _lastSafeArea;
  float _lastScale = 0;  // pixels per canvas unit
};

// Begins a screen: a canvas in the application's units, its background, if any, over the whole display, and the part
// that is clear of notches and bars, which is returned.
SceneObject& AddScreen(SceneObject& root, int order, Colour background = CLEAR);

}  // namespace plom
