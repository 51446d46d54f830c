// Draws cameras and canvases with OpenGL ES.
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
  static GraphicsDevice* Current();  // null before Start() and after Stop()
  // The current device's number, different after each Start(), or 0 without a device. Buffers and textures that were
  // created on another device no longer exist.
  static int CurrentDeviceNumber();
  static void Start();
  static void Stop();

  GraphicsDevice();
  ~GraphicsDevice();

  void BeginFrame() { _statistics = {}; }
  void DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases);
  void DrawOverlays(const CanvasDrawings& canvases);
  void EndFrame();  // logs an OpenGL error, but only one for each device
  const DrawStatistics& Statistics() const { return _statistics; }
  Image CaptureScreen();

  unsigned FontAtlasTexture();  // uploads new letters first
  unsigned WhiteTexture() const { return _whiteTexture; }

 private:
  struct Instance {
    Matrix4 LocalToWorld;
    Vector4 Tint;
  };

  void CreateCanvasBuffers();
  const ShaderProgram& ProgramOf(const Material& material);
  void SetCameraShaderValues(const Matrix4& viewProjection, const Vector3& cameraPosition, const Vector2& targetSize);
  void UseMaterial(const Material& material, const Texture* mainTexture);
  void SetRenderState(const Material::RenderState& renderState, bool isMirrored);
  void SetStencil(const DrawItem& item);
  void DrawItems(const std::vector<const DrawItem*>& items);
  void DrawInstances(const DrawItem& item, std::size_t firstInstance, int instanceCount);
  void DrawCanvas(const CanvasDrawing& canvas);
  void DrawCanvasBatch(const CanvasBatch& batch, std::size_t firstIndex);

  std::unordered_map<std::uint64_t, std::unique_ptr<ShaderProgram>> _programs;
  DrawList _drawList;
  std::vector<Instance> _instanceData;
  ShaderValues _cameraShaderValues;
  std::uint64_t _currentMaterialKey = 0;  // of the last material set; 0: the next one is set even if it is the same
  const Texture* _currentMainTexture = nullptr;
  unsigned _instanceBuffer = 0;
  unsigned _canvasVertexArray = 0, _canvasVertexBuffer = 0, _canvasIndexBuffer = 0;
  unsigned _whiteTexture = 0;
  unsigned _atlasTexture = 0;
  int _uploadedAtlasHeight = 0;
  std::uint32_t _uploadedAtlasVersion = 0;
  bool _isStencilDirty = false;
  bool _hasReportedError = false;
  DrawStatistics _statistics;
};

}  // namespace plom
