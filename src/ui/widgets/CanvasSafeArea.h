// Keeps a canvas's content clear of notches and system bars, and of the soft keyboard if wanted.
#pragma once

#include "RectTransform.h"
#include "Screen.h"

namespace plom {

class CanvasSafeArea : public Component {
 public:
  static constexpr int OFFSET_NORMAL_SCREEN = 24;  // canvas units
  static constexpr int OFFSET_NOTCHED_LANDSCAPE_SCREEN = 24;
  Ref<RectTransform> SafeAreaRect;
  bool AvoidsKeyboard = false;
  float MaximumWidth = 0;  // canvas units, in the middle; 0: all there is

  void OnFirstFrame() override { OnEveryFrame(); }
  void OnEveryFrame() override;

 private:
  void Apply() const;
  std::optional<PixelRectangle> _lastSafeArea;
  float _lastScale = 0;  // pixels per canvas unit
  float _keyboard = 0;   // pixels
};

}  // namespace plom
