/*
 * Changes one side of a rectangle's offsets at a time, converts heights between canvas units and
 * screen pixels through one shared ratio, and gives a canvas a camera when its component is
 * created.
 */
#include "CanvasExtensions.h"

#include "Camera.h"
#include "Canvas.h"
#include "Graphics.h"

namespace plom {
namespace {
// Pixels per canvas unit: a screen 2160 high and a canvas 1080 high give 2, so a height of 50
// becomes 100 pixels. The canvas height must not be 0.
float PixelsPerPoint(const RectTransform& mainCanvas) { return ScreenSize().y / mainCanvas.Size().y; }
}  // namespace

void SetLeft(RectTransform& rectangle, float left) { rectangle.SetOffsetMin({left, rectangle.OffsetMin().y}); }
void SetRight(RectTransform& rectangle, float right) { rectangle.SetOffsetMax({-right, rectangle.OffsetMax().y}); }
void SetTop(RectTransform& rectangle, float top) { rectangle.SetOffsetMax({rectangle.OffsetMax().x, -top}); }
void SetBottom(RectTransform& rectangle, float bottom) { rectangle.SetOffsetMin({rectangle.OffsetMin().x, bottom}); }

float RectPointsToPixelsHeight(const RectTransform& mainCanvas, float height) {
  return height * PixelsPerPoint(mainCanvas);
}
float PixelsHeightToRectPoints(const RectTransform& mainCanvas, float pixels) {
  return pixels / PixelsPerPoint(mainCanvas);
}

void MainCameraAssigner::OnCreated() {
  auto* canvas = Object().Get<Canvas>();
  if (canvas && !canvas->RenderCamera) canvas->RenderCamera = Camera::Main();
}

}  // namespace plom
