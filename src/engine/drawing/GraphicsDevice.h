// Everything that speaks to the graphics library.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "DrawList.h"
#include "Graphics.h"
#include "ShaderLibrary.h"

namespace plom {

using CanvasDrawings = std::vector<std::shared_ptr<const CanvasDrawing>>;

class GraphicsDevice {
 public:
  static GraphicsDevice* Current();  // or none
  static void Start();
  static void Stop();
  // Equal for materials that differ at most in their main colour.
  static std::size_t KeyOf(const Material& material);

  GraphicsDevice();
  ~GraphicsDevice();

  void DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases);
  void DrawOverlays(const CanvasDrawings& canvases);
  void ReadBack(const Texture& target);
  Image CaptureScreen();
  void BeginFrame() { _statistics = {}; }
  const DrawStatistics& Statistics() const { return _statistics; }

 private:
  struct Uniform {
    std::string Name;
    int Location;
    unsigned Type;
    int Size;
    int TextureUnit = -1;
  };
  struct Program {
    unsigned Id = 0;
    std::vector<Uniform> Uniforms;
    const Uniform* Find(std::string_view name) const;
  };
  struct Instance {
    Matrix4 Place;
    Vector4 Tint;
  };

  Program& ProgramFor(const std::string& shader, const std::set<std::string, std::less<>>& keywords);
  unsigned TextureOf(const TexturePtr& texture);
  void BindMesh(Mesh& mesh);
  void Use(const Program& program, const Material& material);
  void SetState(const ShaderDescription& shader, const Material& material, bool isBlended, bool isMirrored);
  void SetCameraUniforms(const Matrix4& view, const Matrix4& projection, const Vector3& eye, const Vector2& pixels);
  void DrawItems(const std::vector<DrawItem>& items);
  void DrawBackground();
  void DrawCanvas(const CanvasDrawing& canvas, const Matrix4& toClip);
  unsigned FramebufferOf(const Texture& target);
  unsigned AtlasTexture();

  std::map<std::string, Program> _programs;
  std::map<std::string, ShaderValue, std::less<>> _cameraValues;
  unsigned _instances = 0;
  unsigned _canvasArray = 0, _canvasVertices = 0, _canvasIndices = 0;
  unsigned _white = 0;
  unsigned _atlas = 0;
  std::uint32_t _atlasVersion = 0;
  std::uint64_t _listNumber = 0;
  DrawStatistics _statistics;
};

}  // namespace plom
