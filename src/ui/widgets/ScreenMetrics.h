// Measures of the phone's screen, in pixels unless named otherwise.
#pragma once

#include "RectTransform.h"

namespace plom {

struct ScreenKeyboard {
  // What the soft keyboard covers, its input line included when asked for; 0 while none is open.
  static int GetKeyboardHeight(bool includeInput);
  static int GetRelativeKeyboardHeight(const RectTransform& canvas, bool includeInput);  // canvas units
};

struct AndroidScreen {
  static int GetStatusBarHeight();
  static int GetNavigationBarHeight();
  static int ConvertDpiToPixels(float dpi);  // halves to even
  static bool IsDisplaySupportNotch();
};

class Canvas;

// Turns heights of content into shares of a canvas, for panels that are as high as what they show.
class RectTransformFitter {
 public:
  RectTransformFitter(Ref<Canvas> screenCanvas, Vector2 referenceSize, Ref<RectTransform> screenRect);
  float ScreenResolutionProportion() const;  // height to width
  float CanvasScalerResolutionProportion() const;
  float AnchorFitter(float contentHeight, float minHeightInAnchorPoints, float maxHeightInAnchorPoints) const;

 private:
  Ref<Canvas> _canvas;
  Vector2 _referenceSize;
  Ref<RectTransform> _screenRect;
};

}  // namespace plom
