// Keeps the content of a canvas away from notches and system bars, and optionally from the soft keyboard.
#pragma once

#include "RectTransform.h"
#include "Screen.h"

namespace plom {

class CanvasSafeArea : public Component {
 public:
  // Free space at the upper edge of the screen, in canvas units, if no notch or system bar is there.
  static constexpr int OFFSET_NORMAL_SCREEN = 24;
  // Free space at the upper edge in ScreenOrientation::LandscapeLeft, in canvas units.
  static constexpr int OFFSET_NOTCHED_LANDSCAPE_SCREEN = 24;
  Ref<RectTransform> SafeAreaRect;
  bool AvoidsKeyboard = false;
  float MaximumWidth = 0;  // in canvas units; 0 if unlimited

  void OnFirstFrame() override { OnEveryFrame(); }
  void OnEveryFrame() override;

 private:
  void UpdateAnchors() const;
  std::optional<PixelRectangle> _appliedSafeArea;
  float _appliedPixelsPerUnit = 0;
  float _avoidedKeyboardHeight = 0;  // in pixels
};

}  // namespace plom
