/*
 * Reads the sizes of the keyboard, the system bars and the screen from the current phone, and
 * converts them between pixels, physical lengths and canvas units. RectTransformFitter uses a
 * canvas and a rectangle to compare proportions and to turn a content height into an anchor.
 */
#include "ScreenMetrics.h"

#include <cmath>

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "EngineLog.h"
#include "Phone.h"
#include "Screen.h"
#include "Text.h"

namespace plom {
namespace {
constexpr float NORMAL_STATUS_BAR_HEIGHT = 24;  // on phones without a notch, in units of 1/160 inch
}  // namespace

int ScreenKeyboard::GetKeyboardHeight(bool) { return static_cast<int>(CurrentPhone().Screen->KeyboardHeight()); }

int ScreenKeyboard::GetRelativeKeyboardHeight(const RectTransform& canvas, bool includeInput) {
  return static_cast<int>(PixelsHeightToRectPoints(canvas, static_cast<float>(GetKeyboardHeight(includeInput))));
}

int AndroidScreen::GetStatusBarHeight() {
  const int statusBarHeight = static_cast<int>(CurrentPhone().Screen->StatusBarHeight());
  WriteLog(LogKind::Info,
           Format("{0}, in {1} return height: {2}", "AndroidScreen", "GetStatusBarHeight", statusBarHeight));
  return statusBarHeight;
}

int AndroidScreen::GetNavigationBarHeight() { return static_cast<int>(CurrentPhone().Screen->NavigationBarHeight()); }

int AndroidScreen::ConvertDpiToPixels(float dpi) {
  constexpr float BASE_DOTS_PER_INCH = 160;
  const float dotsPerInch = CurrentPhone().Screen->DotsPerInch();
  WriteLog(LogKind::Info,
           Format("{0}, in {1} return Density DPI: {2}", "AndroidScreen", "ConvertDpiToPixels", dotsPerInch));
  // The parameter is a length in units of 1/160 inch. On a screen with 420 dots per inch, 24 units
  // give 420 / 160 * 24 = 63 pixels.
  return static_cast<int>(std::nearbyint(dotsPerInch / BASE_DOTS_PER_INCH * dpi));
}

bool AndroidScreen::IsDisplaySupportNotch() {
  // A status bar higher than normal is taken as the sign of a notch. At 480 dots per inch the
  // limit is 72 pixels, so 72 means no notch and 73 means a notch.
  return GetStatusBarHeight() > ConvertDpiToPixels(NORMAL_STATUS_BAR_HEIGHT);
}

RectTransformFitter::RectTransformFitter(Ref<Canvas> screenCanvas, Vector2 canvasReferenceSize,
                                         Ref<RectTransform> screenRect)
    : _canvas(std::move(screenCanvas)), _canvasReferenceSize(canvasReferenceSize), _screenRect(std::move(screenRect)) {
  const auto throwNullArgument = [](const char* name) {
    throw std::invalid_argument(Format("[RectTransformFitter]: Argument {0} is null", name));
  };
  // Checks the members, because the parameters have already been moved from.
  if (!_canvas) throwNullArgument("screenCanvas");
  if (_canvasReferenceSize == Vector2(0)) throwNullArgument("screenCanvasScaler");
  if (!_screenRect) throwNullArgument("screenRect");
}

float RectTransformFitter::ScreenResolutionProportion() const { return _screenRect->Size().y / _screenRect->Size().x; }
float RectTransformFitter::CanvasScalerResolutionProportion() const {
  return _canvasReferenceSize.y / _canvasReferenceSize.x;
}

float RectTransformFitter::AnchorFitter(float contentHeight, float minimum, float maximum) const {
  // A content height of 300 on a canvas of 1200 units gives 0.25, before the limits apply. The
  // minimum must not exceed the maximum, as std::clamp requires.
  return std::clamp(contentHeight / _canvas->SizeInUnits().y, minimum, maximum);
}

}  // namespace plom
