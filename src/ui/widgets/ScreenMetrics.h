// Sizes of the phone's screen, in pixels unless stated otherwise.
#pragma once

#include "RectTransform.h"

namespace plom {

struct ScreenKeyboard {
  // Returns the height of the soft keyboard, or 0 if it is closed. The height always includes the keyboard's text line:
  // includeInput has no effect.
  static int GetKeyboardHeight(bool includeInput);
  static int GetRelativeKeyboardHeight(const RectTransform& canvas, bool includeInput);  // canvas units
};

struct AndroidScreen {
  static int GetStatusBarHeight();
  static int GetNavigationBarHeight();
  static int ConvertDpiToPixels(float dpi);  // from units of 1/160 inch; rounds halves to the even number
  static bool IsDisplaySupportNotch();       // true if the status bar is higher than on phones without a notch
};

class Canvas;

// Calculates how high a panel must be for its content, as a ratio of the screen's height.
class RectTransformFitter {
 public:
  RectTransformFitter(Ref<Canvas> screenCanvas, Vector2 canvasReferenceSize, Ref<RectTransform> screenRect);
  float ScreenResolutionProportion() const;        // the screen's height divided by its width
  float CanvasScalerResolutionProportion() const;  // the same ratio for canvasReferenceSize
  float AnchorFitter(float contentHeight, float minHeightInAnchorPoints, float maxHeightInAnchorPoints) const;

 private:
  Ref<Canvas> _canvas;
  Vector2 _canvasReferenceSize;
  Ref<RectTransform> _screenRect;
};

}  // namespace plom
