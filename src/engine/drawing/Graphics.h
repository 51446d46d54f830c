// The way to the screen. Nothing outside this folder calls the graphics library.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Camera.h"
#include "Image.h"
#include "Mesh.h"
#include "Text3d.h"

namespace plom {

// Pixels of the whole screen; known without a graphics context too.
Vector2 ScreenSize();
void SetScreenSize(int width, int height);

// Where resources/ lies; shaders, fonts and images are read below it. On a desktop it is known from the build.
void SetResourceFolder(std::filesystem::path folder);
std::filesystem::path ResourceFolder();

// Call with a current context of OpenGL ES 3.0 or later. Throws a plain sentence when there is none.
void StartGraphics();
void StopGraphics();
bool HasGraphics();

// The phone's camera image, drawn behind everything by cameras that clear to Background.
// Until there is one, their clear colour is seen.
void SetCameraBackground(TexturePtr texture);

// What canvases hand over: triangles of one texture and one clip, drawn in order after the cameras' scenes.
struct CanvasVertex {
  Vector3 Position;  // overlay: pixels, origin bottom left; world canvases: metres
  Vector2 Uv;
  Colour Tint;
};
// A mask marks where the batches behind it may draw; the same triangles as Unmask take the mark away.
enum class CanvasShader { Image, Text, Mask, Unmask };
struct CanvasBatch {
  CanvasShader Kind = CanvasShader::Image;
  TexturePtr Picture;  // none: plain white
  MaterialPtr Custom;  // none: the shader of the kind
  std::vector<CanvasVertex> Vertices;
  std::vector<std::uint32_t> Indices;
  std::optional<Vector4> ClipPixels;  // x, y, width, height
  int MaskDepth = 0;                  // drawn where that many masks overlap
};
struct CanvasDrawing {
  enum class Space { Overlay, World } In = Space::Overlay;
  int Order = 0;
  std::uint32_t Layer = 0;
  std::vector<CanvasBatch> Batches;
};

// Everything the last frame drew, for benchmarks and tests.
struct DrawStatistics {
  int DrawCalls = 0;
  int Triangles = 0;
  int Objects = 0;
};

// Draws one frame: all cameras by order, then overlay canvases.
void DrawFrame(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases);
DrawStatistics LastDrawStatistics();

// The screen as it was drawn last. Needs a graphics context.
Image CaptureScreen();

}  // namespace plom
