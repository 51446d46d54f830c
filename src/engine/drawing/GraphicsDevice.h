// Draws cameras and canvases through the graphics library.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "DrawList.h"
#include "Graphics.h"
#include "ShaderProgram.h"

namespace plom {

using CanvasDrawings = std::vector<std::shared_ptr<const CanvasDrawing>>;

class GraphicsDevice {
 public:
  static GraphicsDevice* Current();  // or none
  // Another one after each start, 0 without a device: what was made on an earlier one is gone.
  static int CurrentNumber();
  static void Start();
  static void Stop();

  GraphicsDevice();
  ~GraphicsDevice();

  void BeginFrame() { _statistics = {}; }
  void DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases);
  void DrawOverlays(const CanvasDrawings& canvases);
  void EndFrame();  // logs what went wrong
  const DrawStatistics& Statistics() const { return _statistics; }
  Image CaptureScreen();

  unsigned FontAtlasTexture();  // with every letter asked for so far
  unsigned WhiteTexture() const { return _white; }

 private:
  struct Instance {
    Matrix4 Place;
    Vector4 Tint;
  };

  void MakeCanvasBuffers();
  const ShaderProgram& ProgramOf(const Material& material);
  void SetCamera(const Matrix4& viewProjection, const Vector3& eye, const Vector2& pixels);
  void Use(const Material& material, const Texture* picture);
  void SetState(const Material::Look& look, bool isMirrored);
  void SetStencil(const DrawItem& item);
  void DrawItems(const std::vector<const DrawItem*>& items);
  void DrawTogether(const DrawItem& item, std::size_t first, int count);
  void DrawCanvas(const CanvasDrawing& canvas);
  void DrawBatch(const CanvasBatch& batch, std::size_t firstIndex);

  std::unordered_map<std::uint64_t, std::unique_ptr<ShaderProgram>> _programs;
  DrawList _list;
  std::vector<Instance> _instanceData;
  ShaderValues _cameraValues;
  std::uint64_t _usedKey = 0;  // of the material in use, none after a change of the camera's values
  const Texture* _usedPicture = nullptr;
  unsigned _instances = 0;
  unsigned _canvasArray = 0, _canvasVertices = 0, _canvasIndices = 0;
  unsigned _white = 0;
  unsigned _atlas = 0;
  int _atlasHeight = 0;
  std::uint32_t _atlasVersion = 0;
  bool _hasMarks = false;
  bool _hasReportedError = false;
  DrawStatistics _statistics;
};

}  // namespace plom
