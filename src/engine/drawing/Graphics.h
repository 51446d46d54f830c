// Draws to the screen and to textures. Only this folder calls the graphics library.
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

// Size of the whole screen in pixels. Needs no graphics context.
Vector2 ScreenSize();
void SetScreenSize(int width, int height);

// Sets the folder resources/, which contains shaders, fonts and images. Its default path is set when Plom is built.
void SetResourceFolder(std::filesystem::path folder);
std::filesystem::path ResourceFolder();

// Prepares the current graphics context for drawing. Throws std::runtime_error without a context of OpenGL ES 3.0 or
// later.
void StartGraphics();
void StopGraphics();
bool HasGraphics();

// Sets the phone's camera image. Cameras with ClearMode Background draw it behind the scene. Without an image they show
// their clear colour.
void SetCameraBackground(TexturePtr texture);

// Canvases are drawn as batches of triangles. Each batch has at most one texture and one clipping rectangle.
struct CanvasVertex {
  Vector3 Position;  // overlay: pixels from the lower left corner; world canvases: metres
  Vector2 Uv;
  Colour Tint;
};
// Mask draws nothing, but limits later batches that have a MaskDepth to the pixels where the mask's opacity is at least
// 0.5. Unmask with the same triangles and texture removes the mask.
enum class CanvasShader { Image, Text, Mask, Unmask };
struct CanvasBatch {
  CanvasShader Kind = CanvasShader::Image;
  TexturePtr Texture;          // null: white
  MaterialPtr CustomMaterial;  // null: the standard material of this kind
  std::vector<CanvasVertex> Vertices;
  std::vector<std::uint32_t> Indices;
  std::optional<Vector4> ClipPixels;  // x, y, width, height
  int MaskDepth = 0;                  // drawn only where this number of masks overlaps; 0: drawn everywhere
};
struct CanvasDrawing {
  enum class Space { Overlay, World } DrawSpace = Space::Overlay;
  int Order = 0;            // lower ones are drawn first
  std::uint32_t Layer = 0;  // world canvases: only cameras with this layer in their LayerMask draw the canvas
  std::vector<CanvasBatch> Batches;
};

// Statistics of the last frame, for benchmarks and tests.
struct DrawStatistics {
  int DrawCallCount = 0;
  int TriangleCount = 0;
  int ObjectCount = 0;  // in view, summed over all cameras
};

// Draws one frame: all cameras in their order, then the overlay canvases. If an opaque canvas covers the screen, only
// cameras with a target texture draw.
void DrawFrame(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases);
DrawStatistics LastDrawStatistics();

// Returns a picture of the screen after the last frame. Throws std::runtime_error without a graphics context.
Image CaptureScreen();

}  // namespace plom
