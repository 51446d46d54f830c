// Sizes of the phone's screen, in pixels unless stated otherwise.
#pragma once

#include "RectTransform.h"

namespace plom {

struct ScreenKeyboard {
  // Returns the height of the soft keyboard, always with its input line, or 0 if it is closed.
  static int GetKeyboardHeight(bool includeInput);
  static int GetRelativeKeyboardHeight(const RectTransform& canvas, bool includeInput);  // canvas units
};

struct AndroidScreen {
  static int GetStatusBarHeight();
  static int GetNavigationBarHeight();
  static int ConvertDpiToPixels(float dpi);  // rounds halves to the even number
  static bool IsDisplaySupportNotch();
};

class Canvas;

// Converts the height of a panel's content to a ratio of the canvas, so that the panel gets the same height.
class RectTransformFitter {
 public:
  RectTransformFitter(Ref<Canvas> screenCanvas, Vector2 referenceSize, Ref<RectTransform> screenRect);
  float ScreenResolutionProportion() const;  // height divided by width
  float CanvasScalerResolutionProportion() const;
  float AnchorFitter(float contentHeight, float minHeightInAnchorPoints, float maxHeightInAnchorPoints) const;

 private:
  Ref<Canvas> _canvas;
  Vector2 _referenceSize;
  Ref<RectTransform> _screenRect;
};

}  // namespace plom
