#include "Graphics.h"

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
  for (const Camera* camera : cameras) device->DrawCamera(*camera, inWorld);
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
