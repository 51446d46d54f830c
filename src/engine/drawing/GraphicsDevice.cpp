#include "GraphicsDevice.h"

#include <GLES3/gl3.h>

#include <glm/gtc/matrix_transform.hpp>

#include "Clock.h"
#include "EngineLog.h"
#include "FontAtlas.h"
#include "GpuMesh.h"
#include "GpuTexture.h"
#include "Text.h"

namespace plom {
namespace {

constexpr int WHOLE_STENCIL = 0xFF;

struct Running {
  std::unique_ptr<GraphicsDevice> Device;
  int Number = 0;
  int LastNumber = 0;
};
Running& TheRunning() {
  static Running running;
  return running;
}

template <class T>
void Stream(GLenum buffer, const std::vector<T>& values) {
  glBufferData(buffer, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), GL_STREAM_DRAW);
}

void Switch(GLenum ability, bool isOn) { isOn ? glEnable(ability) : glDisable(ability); }

void SetColourMask(bool isOn) {
  const GLboolean mask = isOn ? GL_TRUE : GL_FALSE;
  glColorMask(mask, mask, mask, mask);
}

// Colours come as they are, the target holds them premultiplied with its alpha.
void BeginTarget(const Vector2& pixels) {
  glViewport(0, 0, static_cast<GLsizei>(pixels.x), static_cast<GLsizei>(pixels.y));
  glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
  glDepthFunc(GL_LEQUAL);
  glDepthMask(GL_TRUE);
  glStencilMask(WHOLE_STENCIL);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
  SetColourMask(true);
}

void Clear(const Camera& camera) {
  if (camera.ClearMode == Camera::Clear::Nothing) return;
  const Colour& colour = camera.ClearColour;
  glClearColor(colour.R * colour.A, colour.G * colour.A, colour.B * colour.A, colour.A);
  const bool hasColour = camera.ClearMode != Camera::Clear::DepthOnly;
  glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (hasColour ? GL_COLOR_BUFFER_BIT : 0u));
}

TexturePtr CameraImage() {
  const ShaderValue* image = FindGlobal("_CameraImage");
  return image ? std::get<TexturePtr>(*image) : nullptr;
}

// The middle of a shape that fills an area: shares of its width and height.
Vector2 ShareToFill(const Vector2& area, const Vector2& shape) {
  const Vector2 stretched = area / shape;
  return stretched / std::max(stretched.x, stretched.y);
}

// Scale and offset of the part of the camera's picture that fills an area. It shows no more than the screen would.
Vector4 PartToFill(const Vector2& area, const Texture& picture) {
  const Vector2 screen = ScreenSize();
  const Vector2 scale = ShareToFill(screen, {picture.Width(), picture.Height()}) * ShareToFill(area, screen);
  return {scale, (1.0f - scale) / 2.0f};
}

const Material& CanvasMaterial(const CanvasBatch& batch) {
  static const Material image("UI/Default"), text("UI/Text"), mask("UI/Mask");
  if (batch.Kind == CanvasShader::Mask || batch.Kind == CanvasShader::Unmask) return mask;
  if (batch.Custom) return *batch.Custom;
  return batch.Kind == CanvasShader::Text ? text : image;
}

}  // namespace

GraphicsDevice* GraphicsDevice::Current() { return TheRunning().Device.get(); }
int GraphicsDevice::CurrentNumber() { return TheRunning().Number; }

void GraphicsDevice::Start() {
  TheRunning().Number = 0;  // an earlier device went with its context, where its names may be another's by now
  Stop();
  auto device = std::make_unique<GraphicsDevice>();
  TheRunning().Device = std::move(device);
  TheRunning().Number = ++TheRunning().LastNumber;
}

void GraphicsDevice::Stop() {
  TheRunning().Device.reset();
  TheRunning().Number = 0;
}

GraphicsDevice::GraphicsDevice() {
  const auto* version = reinterpret_cast<const char*>(glGetString(GL_VERSION));
  if (!version) throw std::runtime_error("There is no graphics context, so nothing can be drawn.");
  GLint major = 0;
  glGetIntegerv(GL_MAJOR_VERSION, &major);
  if (major < 3) throw std::runtime_error(std::string("Drawing needs OpenGL ES 3.0, but this is ") + version + ".");
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glGenBuffers(1, &_instances);
  MakeCanvasBuffers();
  const std::uint32_t white = 0xFFFFFFFF;
  glGenTextures(1, &_white);
  glBindTexture(GL_TEXTURE_2D, _white);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
}

void GraphicsDevice::MakeCanvasBuffers() {
  glGenVertexArrays(1, &_canvasArray);
  glGenBuffers(1, &_canvasVertices);
  glGenBuffers(1, &_canvasIndices);
  glBindVertexArray(_canvasArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _canvasIndices);
  SetVertexAttribute(POSITION, 3, sizeof(CanvasVertex), offsetof(CanvasVertex, Position));
  SetVertexAttribute(UV0, 2, sizeof(CanvasVertex), offsetof(CanvasVertex, Uv));
  SetVertexAttribute(COLOUR, 4, sizeof(CanvasVertex), offsetof(CanvasVertex, Tint));
}

GraphicsDevice::~GraphicsDevice() {
  if (CurrentNumber() == 0) return;  // gone with its context
  const GLuint buffers[]{_instances, _canvasVertices, _canvasIndices};
  glDeleteBuffers(3, buffers);
  glDeleteVertexArrays(1, &_canvasArray);
  const GLuint textures[]{_white, _atlas};
  glDeleteTextures(2, textures);
}

unsigned GraphicsDevice::FontAtlasTexture() {
  const FontAtlas& atlas = FontAtlas::Instance();
  if (_atlasVersion == atlas.Version()) return _atlas;
  if (!_atlas) glGenTextures(1, &_atlas);
  glActiveTexture(GL_TEXTURE0 + UPLOAD_UNIT);
  glBindTexture(GL_TEXTURE_2D, _atlas);
  if (_atlasHeight != atlas.Height()) {
    _atlasHeight = atlas.Height();
    glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, FontAtlas::WIDTH, _atlasHeight, 0, GL_RED, GL_UNSIGNED_BYTE,
                 atlas.Pixels().data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  } else {
    const auto [first, end] = atlas.RowsSince(_atlasVersion);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, first, FontAtlas::WIDTH, end - first, GL_RED, GL_UNSIGNED_BYTE,
                    atlas.Pixels().data() + static_cast<std::ptrdiff_t>(first) * FontAtlas::WIDTH);
  }
  _atlasVersion = atlas.Version();
  return _atlas;
}

const ShaderProgram& GraphicsDevice::ProgramOf(const Material& material) {
  const Material::Look& look = material.CurrentLook();
  auto& program = _programs[look.ProgramKey];
  if (program) return *program;
  try {
    program = std::make_unique<ShaderProgram>(*look.Shader, look.Keywords);
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Error, "The shader \"" + material.Shader() + "\" cannot be used: " + error.what());
    program = std::make_unique<ShaderProgram>(DescribeShader("Standard"), std::vector<std::string>());
  }
  return *program;
}

void GraphicsDevice::SetCamera(const Matrix4& viewProjection, const Vector3& eye, const Vector2& pixels) {
  constexpr double HOUR = 3600;  // floats stay exact enough
  _cameraValues["ViewProjection"] = viewProjection;
  _cameraValues["CameraPosition"] = Vector4(eye, 1);
  _cameraValues["ScreenPixels"] = Vector4(pixels, 0, 0);
  _cameraValues["Time"] = static_cast<float>(std::fmod(CurrentClock().FrameSeconds(), HOUR));
  _cameraValues["Copies"] = 0.0f;
  _usedKey = 0;
}

void GraphicsDevice::Use(const Material& material, const Texture* picture) {
  const std::uint64_t key = material.CurrentLook().Key;
  if (key == _usedKey && picture == _usedPicture) return;
  ProgramOf(material).Use(material, _cameraValues, picture);
  _usedKey = key;
  _usedPicture = picture;
}

void GraphicsDevice::SetState(const Material::Look& look, bool isMirrored) {
  Switch(GL_CULL_FACE, look.Cull != 0);
  glCullFace(look.Cull == 1 ? GL_FRONT : GL_BACK);
  glFrontFace(isMirrored ? GL_CCW : GL_CW);
  Switch(GL_BLEND, look.IsBlended);
  Switch(GL_DEPTH_TEST, look.Shader->TestsDepth);
  glDepthMask(look.WritesDepth);
}

void GraphicsDevice::SetStencil(const DrawItem& item) {
  const bool isMark = item.Step == DrawItem::Pass::Mark;
  Switch(GL_STENCIL_TEST, item.Step != DrawItem::Pass::Plain);
  SetColourMask(!isMark);
  glStencilFunc(isMark ? GL_ALWAYS : GL_NOTEQUAL, item.Mark, WHOLE_STENCIL);
  glStencilOp(GL_KEEP, GL_KEEP, isMark ? GL_REPLACE : GL_KEEP);
  _hasMarks |= isMark;
  const float copies =
      item.Step == DrawItem::Pass::Around ? static_cast<float>(item.Look->CurrentLook().Shader->OutlineCopies) : 0;
  ShaderValue& value = _cameraValues["Copies"];
  if (value == ShaderValue(copies)) return;
  value = copies;
  _usedKey = 0;
}

void GraphicsDevice::DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases) {
  const Vector2 pixels = camera.PixelSize();
  if (camera.TargetTexture)
    GpuTexture::Of(*camera.TargetTexture).BindAsTarget(*camera.TargetTexture);
  else
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
  BeginTarget(pixels);
  Clear(camera);
  const Matrix4 toClip = camera.ProjectionMatrix() * camera.ViewMatrix();
  SetCamera(toClip, camera.Object().Position(), pixels);
  const TexturePtr cameraImage = camera.ClearMode == Camera::Clear::Background ? CameraImage() : nullptr;
  if (cameraImage) {
    static const Material background("CameraBackground");
    _cameraValues["CameraImagePart"] = PartToFill(pixels, *cameraImage);
    const DrawItem item{&background, QuadMesh().get(), nullptr,   0, DrawItem::Pass::Plain, 0,
                        false,       Matrix4(1),       Vector4(1)};
    DrawItems({&item});
  }

  _list.Fill(camera);
  DrawItems(_list.Sorted());
  _statistics.Objects += _list.ObjectCount();
  if (std::exchange(_hasMarks, false)) glClear(GL_STENCIL_BUFFER_BIT);
  for (const auto& canvas : worldCanvases)
    if (camera.LayerMask >> canvas->Layer & 1) DrawCanvas(*canvas);
}

void GraphicsDevice::DrawItems(const std::vector<const DrawItem*>& items) {
  _instanceData.clear();
  for (const DrawItem* item : items) _instanceData.push_back({item->Place, item->Tint});
  glBindBuffer(GL_ARRAY_BUFFER, _instances);
  Stream(GL_ARRAY_BUFFER, _instanceData);

  for (std::size_t first = 0; first < items.size();) {
    std::size_t end = first + 1;
    while (end < items.size() && items[end]->CanBatchWith(*items[first])) ++end;
    DrawTogether(*items[first], first, static_cast<int>(end - first));
    first = end;
  }
  glDisable(GL_STENCIL_TEST);
  SetColourMask(true);
}

void GraphicsDevice::DrawTogether(const DrawItem& item, std::size_t first, int count) {
  const Material::Look& look = item.Look->CurrentLook();
  SetState(look, item.IsMirrored);
  SetStencil(item);
  Use(*item.Look, item.Picture);
  const GpuMesh& mesh = GpuMesh::Of(*item.Shape);
  mesh.Bind();
  glBindBuffer(GL_ARRAY_BUFFER, _instances);
  const int copies = item.Step == DrawItem::Pass::Around ? look.Shader->OutlineCopies : 1;
  const std::size_t start = first * sizeof(Instance);
  for (unsigned column = 0; column < 4; ++column)
    SetVertexAttribute(INSTANCE_MATRIX + column, 4, sizeof(Instance), start + column * sizeof(Vector4),
                       static_cast<unsigned>(copies));
  SetVertexAttribute(INSTANCE_TINT, 4, sizeof(Instance), start + offsetof(Instance, Tint),
                     static_cast<unsigned>(copies));
  mesh.Draw(*item.Shape, item.Submesh, count * copies);
  ++_statistics.DrawCalls;
  _statistics.Triangles +=
      static_cast<int>(item.Shape->Data().Submeshes[item.Submesh].Indices.size() / 3) * count * copies;
}

void GraphicsDevice::DrawOverlays(const CanvasDrawings& canvases) {
  constexpr float DEPTH = 10000;  // pixels a turned widget may reach
  const Vector2 pixels = ScreenSize();
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  BeginTarget(pixels);
  glClear(GL_STENCIL_BUFFER_BIT);
  SetCamera(glm::orthoLH_NO(0.0f, pixels.x, 0.0f, pixels.y, -DEPTH, DEPTH), Vector3(0), pixels);
  for (const auto& canvas : canvases) DrawCanvas(*canvas);
}

void GraphicsDevice::DrawCanvas(const CanvasDrawing& canvas) {
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const CanvasBatch& batch : canvas.Batches) {
    const auto base = static_cast<std::uint32_t>(vertices.size());
    vertices.insert(vertices.end(), batch.Vertices.begin(), batch.Vertices.end());
    for (const std::uint32_t index : batch.Indices) indices.push_back(base + index);
  }
  if (indices.empty()) return;
  glBindVertexArray(_canvasArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
  Stream(GL_ARRAY_BUFFER, vertices);
  Stream(GL_ELEMENT_ARRAY_BUFFER, indices);
  // Canvases stand where their vertices say; shaders for the scene find the same inputs as there.
  for (unsigned column = 0; column < 4; ++column)
    glVertexAttrib4f(INSTANCE_MATRIX + column, column == 0, column == 1, column == 2, column == 3);
  glVertexAttrib3f(NORMAL, 0, 0, -1);

  glEnable(GL_BLEND);
  glDisable(GL_CULL_FACE);
  glDepthMask(GL_FALSE);
  Switch(GL_DEPTH_TEST, canvas.In == CanvasDrawing::Space::World);
  std::size_t first = 0;
  for (const CanvasBatch& batch : canvas.Batches) {
    if (!batch.Indices.empty()) DrawBatch(batch, first);
    first += batch.Indices.size();
  }
  SetColourMask(true);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
}

void GraphicsDevice::DrawBatch(const CanvasBatch& batch, std::size_t firstIndex) {
  const bool isMask = batch.Kind == CanvasShader::Mask, isUnmask = batch.Kind == CanvasShader::Unmask;
  const Material& material = CanvasMaterial(batch);
  Use(material, batch.Picture.get());
  const Vector4& tint = material.CurrentLook().Tint;
  glVertexAttrib4f(INSTANCE_TINT, tint.x, tint.y, tint.z, tint.w);

  Switch(GL_STENCIL_TEST, batch.MaskDepth > 0 || isMask || isUnmask);
  glStencilFunc(GL_EQUAL, batch.MaskDepth + (isUnmask ? 1 : 0), WHOLE_STENCIL);
  glStencilOp(GL_KEEP, GL_KEEP, isMask ? GL_INCR : isUnmask ? GL_DECR : GL_KEEP);
  SetColourMask(!isMask && !isUnmask);
  Switch(GL_SCISSOR_TEST, batch.ClipPixels.has_value());
  if (batch.ClipPixels) {
    const Vector4& clip = *batch.ClipPixels;
    const auto pixel = [](float value) { return static_cast<GLint>(std::lround(value)); };
    const GLint left = pixel(clip.x), bottom = pixel(clip.y);
    glScissor(left, bottom, std::max(0, pixel(clip.x + clip.z) - left), std::max(0, pixel(clip.y + clip.w) - bottom));
  }
  glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(batch.Indices.size()), GL_UNSIGNED_INT,
                 reinterpret_cast<const void*>(firstIndex * sizeof(std::uint32_t)));
  ++_statistics.DrawCalls;
  _statistics.Triangles += static_cast<int>(batch.Indices.size() / 3);
}

void GraphicsDevice::EndFrame() {
  const GLenum error = glGetError();
  if (error == GL_NO_ERROR || std::exchange(_hasReportedError, true)) return;
  WriteLog(LogKind::Error,
           Format("The graphics library reports error 0x{0:X4}; pictures may be incomplete.", static_cast<int>(error)));
}

Image GraphicsDevice::CaptureScreen() {
  const Vector2 pixels = ScreenSize();
  Image image(static_cast<int>(pixels.x), static_cast<int>(pixels.y));
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  glReadPixels(0, 0, image.Width, image.Height, GL_RGBA, GL_UNSIGNED_BYTE, image.Rgba.data());
  for (std::size_t i = 3; i < image.Rgba.size(); i += 4) image.Rgba[i] = 255;  // a screen is never transparent
  return image;
}

}  // namespace plom
