#include "Graphics.h"

#include <span>

#include "ActiveList.h"
#include "GraphicsDevice.h"

namespace plom {
namespace {

Vector2 screen(1080, 1920);
std::filesystem::path& Folder() {
  static std::filesystem::path folder = PLOM_RESOURCES;
  return folder;
}

// Of the last frame; cameras that draw between frames show them too.
CanvasDrawings& WorldCanvases() {
  static CanvasDrawings canvases;
  return canvases;
}

// Whether a plain opaque quad lies over the whole screen, as below a map or a full sheet.
bool CoversScreen(const CanvasDrawing& canvas) {
  constexpr float ROUNDING = 0.5f;  // pixels
  for (const CanvasBatch& batch : canvas.Batches) {
    const bool isPlain = batch.Kind == CanvasShader::Image && !batch.Picture && !batch.Custom;
    if (!isPlain || batch.MaskDepth > 0 || batch.ClipPixels) continue;
    for (std::size_t i = 0; i + 3 < batch.Vertices.size(); i += 4) {
      const std::span corners(&batch.Vertices[i], 4);  // clockwise from the lower left
      const Vector3 &low = corners[0].Position, &high = corners[2].Position;
      const bool isUpright = corners[1].Position.x == low.x && corners[1].Position.y == high.y &&
                             corners[3].Position.x == high.x && corners[3].Position.y == low.y;
      const bool isWide = std::max(low.x, low.y) <= ROUNDING && high.x >= screen.x - ROUNDING &&
                          high.y >= screen.y - ROUNDING;
      if (isUpright && isWide && std::ranges::all_of(corners, [](const auto& corner) { return corner.Tint.A >= 1; }))
        return true;
    }
  }
  return false;
}

}  // namespace

Vector2 ScreenSize() { return screen; }
void SetScreenSize(int width, int height) { screen = {width, height}; }

void SetResourceFolder(std::filesystem::path folder) { Folder() = std::move(folder); }
std::filesystem::path ResourceFolder() { return Folder(); }

void StartGraphics() { GraphicsDevice::Start(); }
void StopGraphics() {
  GraphicsDevice::Stop();
  WorldCanvases().clear();
}
bool HasGraphics() { return GraphicsDevice::Current() != nullptr; }

void SetCameraBackground(TexturePtr texture) { SetGlobalTexture("_CameraImage", std::move(texture)); }

void DrawFrame(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases) {
  GraphicsDevice* device = GraphicsDevice::Current();
  if (!device) return;
  device->BeginFrame();
  CanvasDrawings inWorld, over;
  for (const auto& canvas : canvases) (canvas->In == CanvasDrawing::Space::World ? inWorld : over).push_back(canvas);
  const auto byOrder = [](const auto& a, const auto& b) { return a->Order < b->Order; };
  std::stable_sort(inWorld.begin(), inWorld.end(), byOrder);
  std::stable_sort(over.begin(), over.end(), byOrder);

  std::vector<Camera*> cameras = ActiveList<Camera>::All();
  std::stable_sort(cameras.begin(), cameras.end(), byOrder);
  const bool isCovered = std::ranges::any_of(over, [](const auto& canvas) { return CoversScreen(*canvas); });
  for (const Camera* camera : cameras)
    if (!isCovered || camera->TargetTexture) device->DrawCamera(*camera, inWorld);
  device->DrawOverlays(over);
  device->EndFrame();
  WorldCanvases() = std::move(inWorld);
}

void Camera::DrawNow() {
  if (GraphicsDevice* device = GraphicsDevice::Current()) device->DrawCamera(*this, WorldCanvases());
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
