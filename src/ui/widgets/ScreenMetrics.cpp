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
constexpr float STATUS_BAR_WITHOUT_NOTCH = 24;  // in units of 1/160 inch
}  // namespace

// Ignores the parameter: the height that the phone reports always includes the input line.
int ScreenKeyboard::GetKeyboardHeight(bool) { return static_cast<int>(CurrentPhone().Screen->KeyboardHeight()); }

int ScreenKeyboard::GetRelativeKeyboardHeight(const RectTransform& canvas, bool includeInput) {
  return static_cast<int>(PixelsHeightToRectPoints(canvas, static_cast<float>(GetKeyboardHeight(includeInput))));
}

int AndroidScreen::GetStatusBarHeight() {
  const int height = static_cast<int>(CurrentPhone().Screen->StatusBarHeight());
  WriteLog(LogKind::Info, Format("{0}, in {1} return height: {2}", "AndroidScreen", "GetStatusBarHeight", height));
  return height;
}

int AndroidScreen::GetNavigationBarHeight() { return static_cast<int>(CurrentPhone().Screen->NavigationBarHeight()); }

int AndroidScreen::ConvertDpiToPixels(float dpi) {
  constexpr float BASE_DENSITY = 160;
  const float density = CurrentPhone().Screen->DotsPerInch();
  WriteLog(LogKind::Info,
           Format("{0}, in {1} return Density DPI: {2}", "AndroidScreen", "ConvertDpiToPixels", density));
  return static_cast<int>(std::nearbyint(density / BASE_DENSITY * dpi));
}

bool AndroidScreen::IsDisplaySupportNotch() {
  return GetStatusBarHeight() > ConvertDpiToPixels(STATUS_BAR_WITHOUT_NOTCH);
}

RectTransformFitter::RectTransformFitter(Ref<Canvas> screenCanvas, Vector2 referenceSize, Ref<RectTransform> screenRect)
    : _canvas(std::move(screenCanvas)), _referenceSize(referenceSize), _screenRect(std::move(screenRect)) {
  const auto fail = [](const char* name) {
    throw std::invalid_argument(Format("[RectTransformFitter]: Argument {0} is null", name));
  };
  if (!_canvas) fail("screenCanvas");
  if (_referenceSize == Vector2(0)) fail("screenCanvasScaler");
  if (!_screenRect) fail("screenRect");
}

float RectTransformFitter::ScreenResolutionProportion() const { return _screenRect->Size().y / _screenRect->Size().x; }
float RectTransformFitter::CanvasScalerResolutionProportion() const { return _referenceSize.y / _referenceSize.x; }

float RectTransformFitter::AnchorFitter(float contentHeight, float minimum, float maximum) const {
  return std::clamp(contentHeight / _canvas->UnitSize().y, minimum, maximum);
}

}  // namespace plom
