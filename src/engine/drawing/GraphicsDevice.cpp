/*
 * Turns cameras, meshes and canvases into OpenGL ES calls. DrawCamera() binds a target, sets the
 * camera's shader values and passes sorted items to DrawItems(), which merges neighbours into
 * instanced calls. DrawOverlays() then draws canvases in pixel coordinates. Both share the cached
 * shader programs and a record of the last material, which must be reset whenever a camera shader
 * value changes. Start() gives each device a new number, by which meshes and textures recognise
 * whether their buffers still exist.
 */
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

constexpr int ALL_STENCIL_BITS = 0xFF;

// DeviceNumber is 0 while no device runs. LastDeviceNumber only rises, so a number is not used
// again and objects of device 1 cannot be mistaken for those of device 2.
struct StartedDevice {
  std::unique_ptr<GraphicsDevice> Device;
  int DeviceNumber = 0;
  int LastDeviceNumber = 0;
};
StartedDevice& GetStartedDevice() {
  static StartedDevice startedDevice;
  return startedDevice;
}

template <class T>
void UploadBuffer(GLenum buffer, const std::vector<T>& values) {
  // Each call replaces the whole storage, so the driver can keep the old data for draw calls that
  // have not finished yet.
  glBufferData(buffer, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), GL_STREAM_DRAW);
}

void SetCapability(GLenum capability, bool isEnabled) { isEnabled ? glEnable(capability) : glDisable(capability); }

void SetColourMask(bool isEnabled) {
  const GLboolean mask = isEnabled ? GL_TRUE : GL_FALSE;
  glColorMask(mask, mask, mask, mask);
}

// Prepares drawing to the bound framebuffer. Blending multiplies the shaders' colours by their alpha, so the
// framebuffer contains premultiplied colours.
void PrepareTarget(const Vector2& targetSize) {
  glViewport(0, 0, static_cast<GLsizei>(targetSize.x), static_cast<GLsizei>(targetSize.y));
  // Alpha has its own factor GL_ONE, because it must not be multiplied by itself. A pixel with
  // alpha 0.5 on an empty target leaves alpha 0.5; with GL_SRC_ALPHA it would be 0.25.
  glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
  glDepthFunc(GL_LEQUAL);
  // glClear() obeys the write masks and the scissor rectangle, so these must be reset before
  // anything is cleared.
  glDepthMask(GL_TRUE);
  glStencilMask(ALL_STENCIL_BITS);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
  SetColourMask(true);
}

void Clear(const Camera& camera) {
  if (camera.ClearMode == Camera::Clear::Nothing) return;
  const Colour& colour = camera.ClearColour;
  // Clearing bypasses blending, so the colour is multiplied by alpha here. White with alpha 0.5
  // becomes (0.5, 0.5, 0.5, 0.5).
  glClearColor(colour.R * colour.A, colour.G * colour.A, colour.B * colour.A, colour.A);
  const bool clearsColour = camera.ClearMode != Camera::Clear::DepthOnly;
  glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (clearsColour ? GL_COLOR_BUFFER_BIT : 0u));
}

// Returns null if no image was ever set or if it was set to null. std::get would throw if the
// value had another type.
TexturePtr PhoneCameraImage() {
  const ShaderValue* image = FindGlobalShaderValue("_CameraImage");
  return image ? std::get<TexturePtr>(*image) : nullptr;
}

// Returns the visible share of a picture's width and height, each from 0 to 1, if the picture fills an area without
// being stretched.
Vector2 VisibleShare(const Vector2& area, const Vector2& pictureSize) {
  const Vector2 sizeRatios = area / pictureSize;
  // The larger ratio belongs to the side that the picture just fills. For an area of 1080 x 1920
  // and a picture of 1920 x 1080, the ratios are 0.56 and 1.78, so 0.32 of the width and the whole
  // height are visible.
  return sizeRatios / std::max(sizeRatios.x, sizeRatios.y);
}

// Returns which part of the camera image fills an area, as scale and offset of its texture coordinates. The area never
// shows more of the image than the screen does.
Vector4 PhoneCameraImagePart(const Vector2& area, const Texture& texture) {
  const Vector2 screenSize = ScreenSize();
  // The first factor is the share that the screen shows, and the second cuts this down to the
  // shape of the area.
  const Vector2 scale = VisibleShare(screenSize, {texture.Width(), texture.Height()}) * VisibleShare(area, screenSize);
  // The offset centres the part: a scale of 0.5 starts at 0.25 and ends at 0.75.
  return {scale, (1.0f - scale) / 2.0f};
}

const Material& CanvasMaterial(const CanvasBatch& batch) {
  static const Material imageMaterial("UI/Default"), textMaterial("UI/Text"), maskMaterial("UI/Mask");
  // Comes before the check for a custom material, so masks ignore CustomMaterial.
  if (batch.Kind == CanvasShader::Mask || batch.Kind == CanvasShader::Unmask) return maskMaterial;
  if (batch.CustomMaterial) return *batch.CustomMaterial;
  return batch.Kind == CanvasShader::Text ? textMaterial : imageMaterial;
}

}  // namespace

GraphicsDevice* GraphicsDevice::Current() { return GetStartedDevice().Device.get(); }
int GraphicsDevice::CurrentDeviceNumber() { return GetStartedDevice().DeviceNumber; }

void GraphicsDevice::Start() {
  // Sets the device number to 0, so that Stop() deletes no buffers or textures: their ids may already belong to a new
  // context.
  GetStartedDevice().DeviceNumber = 0;
  Stop();
  // If the constructor throws, there is no current device and the number stays 0, so HasGraphics()
  // returns false.
  auto device = std::make_unique<GraphicsDevice>();
  GetStartedDevice().Device = std::move(device);
  GetStartedDevice().DeviceNumber = ++GetStartedDevice().LastDeviceNumber;
}

void GraphicsDevice::Stop() {
  // The device must go before its number is set to 0, because its destructor deletes buffers only
  // while the number is not 0.
  GetStartedDevice().Device.reset();
  GetStartedDevice().DeviceNumber = 0;
}

GraphicsDevice::GraphicsDevice() {
  const auto* versionText = reinterpret_cast<const char*>(glGetString(GL_VERSION));
  if (!versionText) throw std::runtime_error("There is no graphics context, so nothing can be drawn.");
  // Contexts before 3.0 do not know this query and leave the variable unchanged, so the 0 leads to
  // the error below.
  GLint majorVersion = 0;
  glGetIntegerv(GL_MAJOR_VERSION, &majorVersion);
  if (majorVersion < 3)
    throw std::runtime_error(std::string("Drawing needs OpenGL ES 3.0, but this is ") + versionText + ".");
  // Pixel rows follow each other without padding, in uploads as well as in read-backs.
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glGenBuffers(1, &_instanceBuffer);
  CreateCanvasBuffers();
  const std::uint32_t whitePixel = 0xFFFFFFFF;
  glGenTextures(1, &_whiteTexture);
  glBindTexture(GL_TEXTURE_2D, _whiteTexture);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &whitePixel);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
}

void GraphicsDevice::CreateCanvasBuffers() {
  glGenVertexArrays(1, &_canvasVertexArray);
  glGenBuffers(1, &_canvasVertexBuffer);
  glGenBuffers(1, &_canvasIndexBuffer);
  glBindVertexArray(_canvasVertexArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertexBuffer);
  // The vertex array remembers this binding, so DrawCanvas() can fill the index buffer after
  // binding only the vertex array.
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _canvasIndexBuffer);
  SetVertexAttribute(POSITION, 3, sizeof(CanvasVertex), offsetof(CanvasVertex, Position));
  SetVertexAttribute(UV0, 2, sizeof(CanvasVertex), offsetof(CanvasVertex, Uv));
  SetVertexAttribute(COLOUR, 4, sizeof(CanvasVertex), offsetof(CanvasVertex, Tint));
}

GraphicsDevice::~GraphicsDevice() {
  if (CurrentDeviceNumber() == 0) return;  // the device's objects were freed with its context
  const GLuint buffers[]{_instanceBuffer, _canvasVertexBuffer, _canvasIndexBuffer};
  glDeleteBuffers(3, buffers);
  glDeleteVertexArrays(1, &_canvasVertexArray);
  // The atlas texture is still 0 if no text was drawn. OpenGL ignores the name 0 when deleting.
  const GLuint textures[]{_whiteTexture, _atlasTexture};
  glDeleteTextures(2, textures);
}

// Brings the device's copy of the font atlas up to date and returns it. All letters needed for a
// draw call must be in the atlas before this call.
unsigned GraphicsDevice::FontAtlasTexture() {
  const FontAtlas& atlas = FontAtlas::Instance();
  if (_uploadedAtlasVersion == atlas.Version()) return _atlasTexture;
  if (!_atlasTexture) glGenTextures(1, &_atlasTexture);
  glActiveTexture(GL_TEXTURE0 + UPLOAD_UNIT);
  glBindTexture(GL_TEXTURE_2D, _atlasTexture);
  // The storage of a texture cannot grow, so a higher atlas is uploaded as a whole.
  if (_uploadedAtlasHeight != atlas.Height()) {
    _uploadedAtlasHeight = atlas.Height();
    glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, FontAtlas::WIDTH, _uploadedAtlasHeight, 0, GL_RED, GL_UNSIGNED_BYTE,
                 atlas.Pixels().data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  } else {
    // With the same height, only the changed rows are sent. For the rows 120 to 179, firstRow is
    // 120 and endRow is 180, so 60 rows are read from byte 120 * 2048 = 245760.
    const auto [firstRow, endRow] = atlas.ChangedRowsSince(_uploadedAtlasVersion);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, firstRow, FontAtlas::WIDTH, endRow - firstRow, GL_RED, GL_UNSIGNED_BYTE,
                    atlas.Pixels().data() + static_cast<std::ptrdiff_t>(firstRow) * FontAtlas::WIDTH);
  }
  _uploadedAtlasVersion = atlas.Version();
  return _atlasTexture;
}

const ShaderProgram& GraphicsDevice::ProgramOf(const Material& material) {
  const Material::RenderState& renderState = material.CurrentRenderState();
  // The reference points into the map, so a program created below is stored for later calls.
  auto& program = _programs[renderState.ProgramKey];
  if (program) return *program;
  try {
    program = std::make_unique<ShaderProgram>(*renderState.Shader, renderState.Keywords);
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Error, "The shader \"" + material.Shader() + "\" cannot be used: " + error.what());
    // The replacement is stored under the failed shader's key, so the error is logged once and
    // compiling is not tried again in each frame. If the standard shader fails as well, the
    // exception reaches the caller.
    program = std::make_unique<ShaderProgram>(DescribeShader("Standard"), std::vector<std::string>());
  }
  return *program;
}

void GraphicsDevice::SetCameraShaderValues(const Matrix4& viewProjection, const Vector3& cameraPosition,
                                           const Vector2& targetSize) {
  // The shaders' time restarts at 0 after this period, because large floats are imprecise.
  constexpr double TIME_PERIOD_SECONDS = 3600;
  _cameraShaderValues["ViewProjection"] = viewProjection;
  _cameraShaderValues["CameraPosition"] = Vector4(cameraPosition, 1);
  _cameraShaderValues["ScreenPixels"] = Vector4(targetSize, 0, 0);
  // The remainder is computed in double before the conversion to float: 3725.5 seconds become
  // 125.5.
  _cameraShaderValues["Time"] = static_cast<float>(std::fmod(CurrentClock().FrameStartedAt(), TIME_PERIOD_SECONDS));
  _cameraShaderValues["Copies"] = 0.0f;
  // Key 0 stands for no material. It makes the next UseMaterial() hand the new values to the
  // shader program.
  _currentMaterialKey = 0;
}

void GraphicsDevice::UseMaterial(const Material& material, const Texture* mainTexture) {
  const std::uint64_t materialKey = material.CurrentRenderState().Key;
  // Skips the work if neither material nor texture has changed. Code that changes
  // _cameraShaderValues must therefore set _currentMaterialKey to 0, or the program keeps the old
  // values.
  if (materialKey == _currentMaterialKey && mainTexture == _currentMainTexture) return;
  ProgramOf(material).Use(material, _cameraShaderValues, mainTexture);
  _currentMaterialKey = materialKey;
  _currentMainTexture = mainTexture;
}

void GraphicsDevice::SetRenderState(const Material::RenderState& renderState, bool isMirrored) {
  // CulledSide 0 draws both sides, 1 hides the front and other values hide the back.
  SetCapability(GL_CULL_FACE, renderState.CulledSide != 0);
  glCullFace(renderState.CulledSide == 1 ? GL_FRONT : GL_BACK);
  // Front faces are clockwise. A mirroring matrix reverses the order of the corners, so the rule
  // is reversed with it.
  glFrontFace(isMirrored ? GL_CCW : GL_CW);
  SetCapability(GL_BLEND, renderState.IsBlended);
  SetCapability(GL_DEPTH_TEST, renderState.Shader->TestsDepth);
  glDepthMask(renderState.WritesDepth);
}

// Outlines take two passes. The stencil pass writes the item's StencilValue where the object is
// visible, without touching colours. The outline pass then draws only where the stencil has a
// different value, so an object with value 3 is not painted over by its own outline. Normal items
// ignore the stencil.
void GraphicsDevice::SetStencil(const DrawItem& item) {
  const bool isStencilPass = item.RenderPass == DrawItem::Pass::Stencil;
  SetCapability(GL_STENCIL_TEST, item.RenderPass != DrawItem::Pass::Normal);
  SetColourMask(!isStencilPass);
  glStencilFunc(isStencilPass ? GL_ALWAYS : GL_NOTEQUAL, item.StencilValue, ALL_STENCIL_BITS);
  glStencilOp(GL_KEEP, GL_KEEP, isStencilPass ? GL_REPLACE : GL_KEEP);
  // Remembers that the stencil must be cleared before canvases use it for their masks.
  _isStencilDirty |= isStencilPass;
  const float outlineCopies = item.RenderPass == DrawItem::Pass::Outline
                                  ? static_cast<float>(item.Material->CurrentRenderState().Shader->OutlineCopies)
                                  : 0;
  ShaderValue& copiesValue = _cameraShaderValues["Copies"];
  // Resets the material only if the number really changes, so that successive items can go on
  // sharing a material.
  if (copiesValue == ShaderValue(outlineCopies)) return;
  copiesValue = outlineCopies;
  _currentMaterialKey = 0;
}

void GraphicsDevice::DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases) {
  const Vector2 targetSize = camera.SizeInPixels();
  // The upload comes first, because it creates the texture and its storage, which the framebuffer
  // needs.
  if (camera.TargetTexture)
    GpuTexture::UploadIfChanged(*camera.TargetTexture).BindAsTarget(*camera.TargetTexture);
  else
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
  PrepareTarget(targetSize);
  Clear(camera);
  const Matrix4 viewProjection = camera.ProjectionMatrix() * camera.ViewMatrix();
  SetCameraShaderValues(viewProjection, camera.Object().Position(), targetSize);
  const TexturePtr phoneCameraImage = camera.ClearMode == Camera::Clear::Background ? PhoneCameraImage() : nullptr;
  if (phoneCameraImage) {
    static const Material backgroundMaterial("CameraBackground");
    // Set after SetCameraShaderValues() has reset the material key, so the background's program is
    // sure to receive it.
    _cameraShaderValues["CameraImagePart"] = PhoneCameraImagePart(targetSize, *phoneCameraImage);
    const DrawItem item{&backgroundMaterial, QuadMesh().get(), nullptr, 0, DrawItem::Pass::Normal, 0, false,
                        Matrix4(1),          Vector4(1)};
    DrawItems({&item});
  }

  _drawList.CollectItemsInView(camera);
  DrawItems(_drawList.SortedItems());
  _statistics.ObjectCount += _drawList.ObjectCount();
  // Canvas masks count from 0, so values left by outlines would hide or reveal the wrong pixels.
  if (std::exchange(_isStencilDirty, false)) glClear(GL_STENCIL_BUFFER_BIT);
  // The shift is done before the &: a canvas with Layer 3 is drawn if bit 3 of the mask is set, as
  // in 8 >> 3 & 1 = 1.
  for (const auto& canvas : worldCanvases)
    if (camera.LayerMask >> canvas->Layer & 1) DrawCanvas(*canvas);
}

void GraphicsDevice::DrawItems(const std::vector<const DrawItem*>& items) {
  // The data of all items is uploaded at once and in the same order, so an item's position in the
  // list is also its position in the buffer.
  _instanceData.clear();
  for (const DrawItem* item : items) _instanceData.push_back({item->LocalToWorld, item->Tint});
  glBindBuffer(GL_ARRAY_BUFFER, _instanceBuffer);
  UploadBuffer(GL_ARRAY_BUFFER, _instanceData);

  // Merges only neighbours. If A and B cannot share a batch, the items A, A, B, A need three draw
  // calls, which is why the order of the list matters.
  for (std::size_t first = 0; first < items.size();) {
    std::size_t end = first + 1;
    while (end < items.size() && items[end]->CanBatchWith(*items[first])) ++end;
    DrawInstances(*items[first], first, static_cast<int>(end - first));
    first = end;
  }
  // The last item may have been in a stencil pass, which turns off colours. Later drawing and
  // clearing need them again.
  glDisable(GL_STENCIL_TEST);
  SetColourMask(true);
}

void GraphicsDevice::DrawInstances(const DrawItem& item, std::size_t firstInstance, int instanceCount) {
  const Material::RenderState& renderState = item.Material->CurrentRenderState();
  SetRenderState(renderState, item.IsMirrored);
  SetStencil(item);
  UseMaterial(*item.Material, item.Texture);
  const GpuMesh& gpuMesh = GpuMesh::UploadIfChanged(*item.Mesh);
  gpuMesh.Bind();
  // The attribute calls below read from the buffer that is bound now, and UploadIfChanged() may
  // have bound the mesh's vertex buffer instead.
  glBindBuffer(GL_ARRAY_BUFFER, _instanceBuffer);
  // An outline draws each object several times. The divisor lets all copies of an object share its
  // matrix and tint: with 3 objects and 8 copies there are 24 instances, of which 0 to 7 read the
  // first matrix and 8 to 15 the second.
  const int copyCount = item.RenderPass == DrawItem::Pass::Outline ? renderState.Shader->OutlineCopies : 1;
  // OpenGL ES 3.0 has no parameter for the first instance, so the attribute pointers are moved to
  // it instead.
  const std::size_t byteOffset = firstInstance * sizeof(Instance);
  // A matrix input takes four successive locations, one for each column.
  for (unsigned column = 0; column < 4; ++column)
    SetVertexAttribute(INSTANCE_MATRIX + column, 4, sizeof(Instance), byteOffset + column * sizeof(Vector4),
                       static_cast<unsigned>(copyCount));
  SetVertexAttribute(INSTANCE_TINT, 4, sizeof(Instance), byteOffset + offsetof(Instance, Tint),
                     static_cast<unsigned>(copyCount));
  gpuMesh.Draw(*item.Mesh, item.SubmeshIndex, instanceCount * copyCount);
  ++_statistics.DrawCallCount;
  _statistics.TriangleCount +=
      static_cast<int>(item.Mesh->Data().Submeshes[item.SubmeshIndex].Indices.size() / 3) * instanceCount * copyCount;
}

void GraphicsDevice::DrawOverlays(const CanvasDrawings& canvases) {
  constexpr float MAXIMUM_WIDGET_DEPTH = 10000;  // pixels by which rotated widgets may extend to the front or back
  const Vector2 targetSize = ScreenSize();
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  PrepareTarget(targetSize);
  // Masks start counting at 0. The colours stay, because overlays are blended over the cameras'
  // pictures.
  glClear(GL_STENCIL_BUFFER_BIT);
  // Maps pixels to clip space: with a width of 1080, x = 0 becomes -1, 540 becomes 0 and 1080
  // becomes 1.
  SetCameraShaderValues(
      glm::orthoLH_NO(0.0f, targetSize.x, 0.0f, targetSize.y, -MAXIMUM_WIDGET_DEPTH, MAXIMUM_WIDGET_DEPTH), Vector3(0),
      targetSize);
  for (const auto& canvas : canvases) DrawCanvas(*canvas);
}

void GraphicsDevice::DrawCanvas(const CanvasDrawing& canvas) {
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const CanvasBatch& batch : canvas.Batches) {
    // The batches share one vertex buffer, so their indices must be moved. If 100 vertices precede
    // a batch, its index 2 becomes 102.
    const auto firstVertex = static_cast<std::uint32_t>(vertices.size());
    vertices.insert(vertices.end(), batch.Vertices.begin(), batch.Vertices.end());
    for (const std::uint32_t index : batch.Indices) indices.push_back(firstVertex + index);
  }
  if (indices.empty()) return;
  glBindVertexArray(_canvasVertexArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertexBuffer);
  UploadBuffer(GL_ARRAY_BUFFER, vertices);
  UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
  // Sets constants for shader inputs that canvases have no buffers for: the identity matrix, because canvas vertices
  // are already at their final position, and one normal for all vertices.
  for (unsigned column = 0; column < 4; ++column)
    glVertexAttrib4f(INSTANCE_MATRIX + column, column == 0, column == 1, column == 2, column == 3);
  glVertexAttrib3f(NORMAL, 0, 0, -1);

  // Batches cover each other in drawing order, so they write no depth. World canvases still test
  // it and disappear behind nearer objects of the scene.
  glEnable(GL_BLEND);
  glDisable(GL_CULL_FACE);
  glDepthMask(GL_FALSE);
  SetCapability(GL_DEPTH_TEST, canvas.DrawSpace == CanvasDrawing::Space::World);
  std::size_t firstIndex = 0;
  for (const CanvasBatch& batch : canvas.Batches) {
    if (!batch.Indices.empty()) DrawCanvasBatch(batch, firstIndex);
    firstIndex += batch.Indices.size();
  }
  // The last batch may have been a mask or clipped, which would affect whatever is drawn next.
  SetColourMask(true);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
}

void GraphicsDevice::DrawCanvasBatch(const CanvasBatch& batch, std::size_t firstIndex) {
  const bool isMask = batch.Kind == CanvasShader::Mask, isUnmask = batch.Kind == CanvasShader::Unmask;
  const Material& material = CanvasMaterial(batch);
  UseMaterial(material, batch.Texture.get());
  const Vector4& tint = material.CurrentRenderState().Tint;
  // Canvases have no instance buffer, so the material's tint is passed as a constant for all
  // vertices.
  glVertexAttrib4f(INSTANCE_TINT, tint.x, tint.y, tint.z, tint.w);

  // The stencil counts how many masks overlap at a pixel. A mask with MaskDepth 0 raises 0 to 1
  // where it is drawn, and batches with MaskDepth 1 appear only there. A nested mask with
  // MaskDepth 1 raises 1 to 2. Unmask looks for the raised value, MaskDepth + 1, and lowers it
  // again.
  SetCapability(GL_STENCIL_TEST, batch.MaskDepth > 0 || isMask || isUnmask);
  glStencilFunc(GL_EQUAL, batch.MaskDepth + (isUnmask ? 1 : 0), ALL_STENCIL_BITS);
  glStencilOp(GL_KEEP, GL_KEEP, isMask ? GL_INCR : isUnmask ? GL_DECR : GL_KEEP);
  SetColourMask(!isMask && !isUnmask);
  SetCapability(GL_SCISSOR_TEST, batch.ClipPixels.has_value());
  if (batch.ClipPixels) {
    const Vector4& clipRectangle = *batch.ClipPixels;
    const auto toPixel = [](float value) { return static_cast<GLint>(std::lround(value)); };
    const GLint left = toPixel(clipRectangle.x), bottom = toPixel(clipRectangle.y);
    // Rounds the edges rather than the size, so that neighbouring rectangles meet without a gap: x
    // = 10.4 with width 10.2 gives the edges 10 and 21, so 11 pixels. OpenGL rejects negative
    // sizes, hence the limit of 0.
    glScissor(left, bottom, std::max(0, toPixel(clipRectangle.x + clipRectangle.z) - left),
              std::max(0, toPixel(clipRectangle.y + clipRectangle.w) - bottom));
  }
  // With an index buffer bound, the pointer is an offset in bytes, so the index count is
  // multiplied by 4.
  glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(batch.Indices.size()), GL_UNSIGNED_INT,
                 reinterpret_cast<const void*>(firstIndex * sizeof(std::uint32_t)));
  ++_statistics.DrawCallCount;
  _statistics.TriangleCount += static_cast<int>(batch.Indices.size() / 3);
}

void GraphicsDevice::EndFrame() {
  const GLenum error = glGetError();
  // The flag is set only when there is an error, so just the first one is logged and a repeating
  // error does not fill the log.
  if (error == GL_NO_ERROR || std::exchange(_hasReportedError, true)) return;
  WriteLog(LogKind::Error,
           Format("The graphics library reports error 0x{0:X4}; pictures may be incomplete.", static_cast<int>(error)));
}

Image GraphicsDevice::CaptureScreen() {
  const Vector2 targetSize = ScreenSize();
  Image image(static_cast<int>(targetSize.x), static_cast<int>(targetSize.y));
  // Selects the screen, since a camera with a target texture may have left another framebuffer
  // bound.
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  glReadPixels(0, 0, image.Width, image.Height, GL_RGBA, GL_UNSIGNED_BYTE, image.Rgba.data());
  for (std::size_t i = 3; i < image.Rgba.size(); i += 4) image.Rgba[i] = 255;  // a screen is never transparent
  return image;
}

}  // namespace plom
