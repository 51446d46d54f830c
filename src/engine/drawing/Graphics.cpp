/*
 * Offers the drawing functions for the rest of the engine and arranges the work of a frame for the
 * GraphicsDevice. DrawFrame() separates world canvases from overlays, sorts both and the cameras,
 * and lets the cameras draw before the overlays. It then keeps the world canvases for
 * Camera::DrawNow(). Without a started device the drawing functions do nothing, but
 * CaptureScreen() throws.
 */
#include "Graphics.h"

#include <span>

#include "ActiveList.h"
#include "GraphicsDevice.h"

namespace plom {
namespace {

Vector2 screenSize(1080, 1920);
std::filesystem::path& StoredResourceFolder() {
  static std::filesystem::path folder = PLOM_RESOURCES;
  return folder;
}

// World canvases of the last frame. Camera::DrawNow() draws them, too.
CanvasDrawings& LastWorldCanvases() {
  static CanvasDrawings canvases;
  return canvases;
}

// Returns true if the canvas has an opaque rectangle over the whole screen, such as the background of the map.
bool CoversScreen(const CanvasDrawing& canvas) {
  constexpr float TOLERANCE_PIXELS = 0.5f;  // for rounding errors
  for (const CanvasBatch& batch : canvas.Batches) {
    const bool isPlainColour = batch.Kind == CanvasShader::Image && !batch.Texture && !batch.CustomMaterial;
    // A mask or a clipping rectangle could cut away part of the rectangle, and a texture or custom
    // material could be transparent.
    if (!isPlainColour || batch.MaskDepth > 0 || batch.ClipPixels) continue;
    // Looks at separate groups of four vertices, so a rectangle is found only if it starts at a
    // multiple of four.
    for (std::size_t i = 0; i + 3 < batch.Vertices.size(); i += 4) {
      const std::span corners(&batch.Vertices[i], 4);  // clockwise from the lower left
      const Vector3 &lowerLeft = corners[0].Position, &upperRight = corners[2].Position;
      // On a screen of 1080 x 1920 pixels, the corners are (0, 0), (0, 1920), (1080, 1920) and
      // (1080, 0). Rotated or slanted shapes fail this test.
      const bool isRectangle = corners[1].Position.x == lowerLeft.x && corners[1].Position.y == upperRight.y &&
                               corners[3].Position.x == upperRight.x && corners[3].Position.y == lowerLeft.y;
      const bool fillsScreen = std::max(lowerLeft.x, lowerLeft.y) <= TOLERANCE_PIXELS &&
                               upperRight.x >= screenSize.x - TOLERANCE_PIXELS &&
                               upperRight.y >= screenSize.y - TOLERANCE_PIXELS;
      if (isRectangle && fillsScreen &&
          std::ranges::all_of(corners, [](const auto& corner) { return corner.Tint.A >= 1; }))
        return true;
    }
  }
  return false;
}

}  // namespace

Vector2 ScreenSize() { return screenSize; }
void SetScreenSize(int width, int height) { screenSize = {width, height}; }

void SetResourceFolder(std::filesystem::path folder) { StoredResourceFolder() = std::move(folder); }
std::filesystem::path ResourceFolder() { return StoredResourceFolder(); }

void StartGraphics() { GraphicsDevice::Start(); }
void StopGraphics() {
  GraphicsDevice::Stop();
  // Follows Stop(), which sets the device number to 0. Textures and meshes that lose their last
  // owner here therefore make no OpenGL calls.
  LastWorldCanvases().clear();
}
bool HasGraphics() { return GraphicsDevice::Current() != nullptr; }

void SetCameraBackground(TexturePtr texture) { SetGlobalShaderTexture("_CameraImage", std::move(texture)); }

void DrawFrame(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases) {
  GraphicsDevice* device = GraphicsDevice::Current();
  if (!device) return;
  device->BeginFrame();
  CanvasDrawings worldCanvases, overlays;
  for (const auto& canvas : canvases)
    (canvas->DrawSpace == CanvasDrawing::Space::World ? worldCanvases : overlays).push_back(canvas);
  const auto byOrder = [](const auto& a, const auto& b) { return a->Order < b->Order; };
  // A stable sort keeps canvases with the same Order in the order in which they were passed.
  std::stable_sort(worldCanvases.begin(), worldCanvases.end(), byOrder);
  std::stable_sort(overlays.begin(), overlays.end(), byOrder);

  std::vector<Camera*> cameras = ActiveList<Camera>::All();
  std::stable_sort(cameras.begin(), cameras.end(), byOrder);
  // Cameras that draw to the screen would be hidden completely, but the picture in a target
  // texture may be used elsewhere.
  const bool isScreenCovered = std::ranges::any_of(overlays, [](const auto& canvas) { return CoversScreen(*canvas); });
  for (const Camera* camera : cameras)
    if (!isScreenCovered || camera->TargetTexture) device->DrawCamera(*camera, worldCanvases);
  device->DrawOverlays(overlays);
  device->EndFrame();
  // Moved only after all cameras have drawn, because they read this list.
  LastWorldCanvases() = std::move(worldCanvases);
}

void Camera::DrawNow() {
  if (GraphicsDevice* device = GraphicsDevice::Current()) device->DrawCamera(*this, LastWorldCanvases());
}

DrawStatistics LastDrawStatistics() {
  const GraphicsDevice* device = GraphicsDevice::Current();
  return device ? device->Statistics() : DrawStatistics();
}

Image CaptureScreen() {
  GraphicsDevice* device = GraphicsDevice::Current();
  if (!device) throw std::runtime_error("There is no graphics context: the screen cannot be captured.");
  return device->CaptureScreen();
}

}  // namespace plom
