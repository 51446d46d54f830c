#include "GraphicsDevice.h"

#include <GLES3/gl3.h>

#include <cstring>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/type_ptr.hpp>

#include "Clock.h"
#include "EngineLog.h"
#include "FontAtlas.h"
#include "Text.h"

namespace plom {
namespace {

enum Attribute : GLuint { POSITION, NORMAL, UV0, COLOUR, INSTANCE_PLACE, INSTANCE_TINT = INSTANCE_PLACE + 4 };

std::unique_ptr<GraphicsDevice>& Slot() {
  static std::unique_ptr<GraphicsDevice> device;
  return device;
}

std::uint32_t Packed(const Colour& colour) {
  const auto byte = [](float part) { return static_cast<std::uint32_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255)); };
  return byte(colour.R) | byte(colour.G) << 8 | byte(colour.B) << 16 | byte(colour.A) << 24;
}

struct MeshVertex {
  Vector3 Position, Normal;
  Vector4 Uv0;
  std::uint32_t Colour;
};

// Freed with the mesh or texture, or with the device, whichever goes first.
struct MeshOnDevice {
  GLuint Array = 0, Vertices = 0, Indices = 0;
  std::uint32_t Version = 0;
  std::vector<std::size_t> SubmeshStarts;  // bytes
  bool HasShortIndices = false;
  ~MeshOnDevice() {
    if (!GraphicsDevice::Current()) return;
    glDeleteVertexArrays(1, &Array);
    glDeleteBuffers(1, &Vertices);
    glDeleteBuffers(1, &Indices);
  }
};

struct TextureOnDevice {
  GLuint Id = 0, Framebuffer = 0, Depth = 0;
  std::uint32_t Version = 0;
  ~TextureOnDevice() {
    if (!GraphicsDevice::Current()) return;
    glDeleteTextures(1, &Id);
    if (Framebuffer) glDeleteFramebuffers(1, &Framebuffer);
    if (Depth) glDeleteRenderbuffers(1, &Depth);
  }
};

GLuint Compile(GLenum kind, const std::string& text, const std::string& name) {
  const GLuint shader = glCreateShader(kind);
  const char* source = text.c_str();
  glShaderSource(shader, 1, &source, nullptr);
  glCompileShader(shader);
  GLint isCompiled = 0;
  glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
  if (!isCompiled) {
    std::string log(4096, '\0');
    GLsizei length = 0;
    glGetShaderInfoLog(shader, static_cast<GLsizei>(log.size()), &length, log.data());
    WriteLog(LogKind::Error, "The shader \"" + name + "\" does not compile: " + log.substr(0, static_cast<std::size_t>(length)));
  }
  return shader;
}

void PointTo(Attribute attribute, GLint size, GLenum type, GLsizei stride, std::size_t offset, GLuint divisor = 0) {
  glEnableVertexAttribArray(attribute);
  glVertexAttribPointer(attribute, size, type, type == GL_UNSIGNED_BYTE, stride, reinterpret_cast<const void*>(offset));
  glVertexAttribDivisor(attribute, divisor);
}

template <class T>
void Upload(GLenum target, const std::vector<T>& values, GLenum usage) {
  glBufferData(target, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), usage);
}

std::size_t HashOf(const ShaderValue& value) {
  return std::visit(
      [](const auto& typed) -> std::size_t {
        using T = std::decay_t<decltype(typed)>;
        if constexpr (std::is_same_v<T, TexturePtr>)
          return std::hash<const void*>()(typed.get());
        else if constexpr (std::is_same_v<T, std::vector<Vector4>>)
          return std::hash<std::string_view>()({reinterpret_cast<const char*>(typed.data()), typed.size() * sizeof(Vector4)});
        else
          return std::hash<std::string_view>()({reinterpret_cast<const char*>(&typed), sizeof typed});
      },
      value);
}

}  // namespace

GraphicsDevice* GraphicsDevice::Current() { return Slot().get(); }
void GraphicsDevice::Start() { Slot() = std::make_unique<GraphicsDevice>(); }
void GraphicsDevice::Stop() { Slot() = nullptr; }

const GraphicsDevice::Uniform* GraphicsDevice::Program::Find(std::string_view name) const {
  for (const Uniform& uniform : Uniforms)
    if (uniform.Name == name) return &uniform;
  return nullptr;
}

std::size_t GraphicsDevice::KeyOf(const Material& material) {
  if (material._keyVersion != material._version) {
    std::size_t key = std::hash<std::string>()(material._shader) ^ static_cast<std::size_t>(material._queue.value_or(0));
    const auto add = [&key](std::size_t hash) { key = key * 1099511628211u ^ hash; };
    for (const std::string& keyword : material._keywords) add(std::hash<std::string>()(keyword));
    for (const auto& [name, value] : material._properties)
      if (name != "_Color") add(std::hash<std::string>()(name) ^ HashOf(value));
    material._key = key;
    material._keyVersion = material._version;
  }
  return material._key;
}

GraphicsDevice::GraphicsDevice() {
  const auto* version = reinterpret_cast<const char*>(glGetString(GL_VERSION));
  if (!version) throw std::runtime_error("There is no graphics context: nothing can be drawn.");
  GLint major = 0;
  glGetIntegerv(GL_MAJOR_VERSION, &major);
  if (major < 3) throw std::runtime_error(std::string("Drawing needs OpenGL ES 3.0; this is ") + version + ".");
  glGenBuffers(1, &_instances);
  glGenVertexArrays(1, &_canvasArray);
  glGenBuffers(1, &_canvasVertices);
  glGenBuffers(1, &_canvasIndices);
  glBindVertexArray(_canvasArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _canvasIndices);
  PointTo(POSITION, 3, GL_FLOAT, sizeof(CanvasVertex), offsetof(CanvasVertex, Position));
  PointTo(UV0, 2, GL_FLOAT, sizeof(CanvasVertex), offsetof(CanvasVertex, Uv));
  PointTo(COLOUR, 4, GL_FLOAT, sizeof(CanvasVertex), offsetof(CanvasVertex, Tint));
  const std::uint32_t white = 0xFFFFFFFF;
  glGenTextures(1, &_white);
  glBindTexture(GL_TEXTURE_2D, _white);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
}

GraphicsDevice::~GraphicsDevice() {
  for (const auto& [key, program] : _programs) glDeleteProgram(program.Id);
  const GLuint buffers[]{_instances, _canvasVertices, _canvasIndices};
  glDeleteBuffers(3, buffers);
  glDeleteVertexArrays(1, &_canvasArray);
  const GLuint textures[]{_white, _atlas};
  glDeleteTextures(2, textures);
}

GraphicsDevice::Program& GraphicsDevice::ProgramFor(const std::string& shader, const std::set<std::string, std::less<>>& keywords) {
  std::string key = shader;
  std::string defines = "#version 300 es\n";
  for (const std::string& keyword : keywords) {
    key += "\n" + keyword;
    defines += "#define " + keyword + "\n";
  }
  const auto known = _programs.find(key);
  if (known != _programs.end()) return known->second;

  Program& program = _programs[key];
  const ShaderDescription& description = DescribeShader(shader);
  program.Id = glCreateProgram();
  const GLuint vertex = Compile(GL_VERTEX_SHADER, defines + "#define VERTEX\n" + CommonShaderText() + description.Vertex, shader);
  const GLuint fragment = Compile(GL_FRAGMENT_SHADER, defines + "#define FRAGMENT\n" + CommonShaderText() + description.Fragment, shader);
  glAttachShader(program.Id, vertex);
  glAttachShader(program.Id, fragment);
  glLinkProgram(program.Id);
  glDeleteShader(vertex);
  glDeleteShader(fragment);

  GLint count = 0;
  glGetProgramiv(program.Id, GL_ACTIVE_UNIFORMS, &count);
  int textureUnit = 0;
  for (GLint i = 0; i < count; ++i) {
    char name[128];
    GLsizei length = 0;
    Uniform uniform{};
    GLenum type = 0;
    glGetActiveUniform(program.Id, static_cast<GLuint>(i), sizeof name, &length, &uniform.Size, &type, name);
    uniform.Name.assign(name, std::min<std::size_t>(static_cast<std::size_t>(length), std::string_view(name).find('[')));
    uniform.Type = type;
    uniform.Location = glGetUniformLocation(program.Id, name);
    if (type == GL_SAMPLER_2D) uniform.TextureUnit = textureUnit++;
    program.Uniforms.push_back(uniform);
  }
  return program;
}

unsigned GraphicsDevice::TextureOf(const TexturePtr& texture) {
  if (!texture) return _white;
  auto onDevice = std::static_pointer_cast<TextureOnDevice>(texture->_onDevice);
  if (onDevice && onDevice->Version == texture->_version) return onDevice->Id;
  if (!onDevice) {
    onDevice = std::make_shared<TextureOnDevice>();
    glGenTextures(1, &onDevice->Id);
    texture->_onDevice = onDevice;
  }
  onDevice->Version = texture->_version;
  glBindTexture(GL_TEXTURE_2D, onDevice->Id);
  const Image& image = texture->_image;
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, image.Width, image.Height, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.Rgba.data());
  const bool isSharp = texture->_filter == Texture::Filter::Nearest;
  const bool hasMipmaps = texture->_filter == Texture::Filter::Mipmaps;
  if (hasMipmaps) glGenerateMipmap(GL_TEXTURE_2D);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, isSharp ? GL_NEAREST : hasMipmaps ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, isSharp ? GL_NEAREST : GL_LINEAR);
  const GLint wrap = texture->_wrap == Texture::Wrap::Repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE;
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
  return onDevice->Id;
}

unsigned GraphicsDevice::AtlasTexture() {
  const FontAtlas& atlas = FontAtlas::Instance();
  if (_atlasVersion == atlas.Version()) return _atlas;
  if (!_atlas) glGenTextures(1, &_atlas);
  glBindTexture(GL_TEXTURE_2D, _atlas);
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, FontAtlas::WIDTH, atlas.Height(), 0, GL_RED, GL_UNSIGNED_BYTE, atlas.Pixels().data());
  glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  _atlasVersion = atlas.Version();
  return _atlas;
}

void GraphicsDevice::BindMesh(Mesh& mesh) {
  auto onDevice = std::static_pointer_cast<MeshOnDevice>(mesh._onDevice);
  if (onDevice && onDevice->Version == mesh._version) {
    glBindVertexArray(onDevice->Array);
    return;
  }
  if (!onDevice) {
    onDevice = std::make_shared<MeshOnDevice>();
    glGenVertexArrays(1, &onDevice->Array);
    glGenBuffers(1, &onDevice->Vertices);
    glGenBuffers(1, &onDevice->Indices);
    mesh._onDevice = onDevice;
  }
  onDevice->Version = mesh._version;
  const MeshData& data = mesh.Data();
  const auto at = [](const auto& values, std::size_t i, auto otherwise) { return values.empty() ? otherwise : values[i]; };
  std::vector<MeshVertex> vertices(data.Positions.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    vertices[i] = {data.Positions[i], at(data.Normals, i, UP), at(data.Uv0, i, Vector4(0)), Packed(at(data.Colours, i, WHITE))};
  constexpr std::size_t SHORT_LIMIT = 65536;
  onDevice->HasShortIndices = vertices.size() <= SHORT_LIMIT;
  std::vector<std::uint32_t> indices;
  onDevice->SubmeshStarts.clear();
  for (const Submesh& submesh : data.Submeshes) {
    onDevice->SubmeshStarts.push_back(indices.size() * (onDevice->HasShortIndices ? 2 : 4));
    indices.insert(indices.end(), submesh.Indices.begin(), submesh.Indices.end());
  }
  glBindVertexArray(onDevice->Array);
  glBindBuffer(GL_ARRAY_BUFFER, onDevice->Vertices);
  Upload(GL_ARRAY_BUFFER, vertices, GL_STATIC_DRAW);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, onDevice->Indices);
  if (onDevice->HasShortIndices)
    Upload(GL_ELEMENT_ARRAY_BUFFER, std::vector<std::uint16_t>(indices.begin(), indices.end()), GL_STATIC_DRAW);
  else
    Upload(GL_ELEMENT_ARRAY_BUFFER, indices, GL_STATIC_DRAW);
  PointTo(POSITION, 3, GL_FLOAT, sizeof(MeshVertex), offsetof(MeshVertex, Position));
  PointTo(NORMAL, 3, GL_FLOAT, sizeof(MeshVertex), offsetof(MeshVertex, Normal));
  PointTo(UV0, 4, GL_FLOAT, sizeof(MeshVertex), offsetof(MeshVertex, Uv0));
  PointTo(COLOUR, 4, GL_UNSIGNED_BYTE, sizeof(MeshVertex), offsetof(MeshVertex, Colour));
}

void GraphicsDevice::Use(const Program& program, const Material& material) {
  glUseProgram(program.Id);
  for (const Uniform& uniform : program.Uniforms) {
    const ShaderValue* value = nullptr;
    if (const auto own = material._properties.find(uniform.Name); own != material._properties.end())
      value = &own->second;
    else if (const auto ofCamera = _cameraValues.find(uniform.Name); ofCamera != _cameraValues.end())
      value = &ofCamera->second;
    else
      value = FindGlobal(uniform.Name);
    switch (uniform.Type) {
      case GL_SAMPLER_2D: {
        const auto* texture = value ? std::get_if<TexturePtr>(value) : nullptr;
        const GLuint id = uniform.Name == "_FontAtlas" ? AtlasTexture() : TextureOf(texture ? *texture : nullptr);
        glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(uniform.TextureUnit));
        glBindTexture(GL_TEXTURE_2D, id);
        glUniform1i(uniform.Location, uniform.TextureUnit);
        break;
      }
      case GL_FLOAT: {
        const float* number = value ? std::get_if<float>(value) : nullptr;
        glUniform1f(uniform.Location, number ? *number : 0);
        break;
      }
      case GL_FLOAT_VEC4: {
        const auto* list = value ? std::get_if<std::vector<Vector4>>(value) : nullptr;
        const auto* vector = value ? std::get_if<Vector4>(value) : nullptr;
        if (list && !list->empty())
          glUniform4fv(uniform.Location, std::min(uniform.Size, static_cast<int>(list->size())), glm::value_ptr(list->front()));
        else
          glUniform4fv(uniform.Location, 1, glm::value_ptr(vector ? *vector : Vector4(0)));
        break;
      }
      case GL_FLOAT_MAT4: {
        const auto* matrix = value ? std::get_if<Matrix4>(value) : nullptr;
        glUniformMatrix4fv(uniform.Location, 1, GL_FALSE, glm::value_ptr(matrix ? *matrix : Matrix4(1)));
        break;
      }
      default:
        break;
    }
  }
  glActiveTexture(GL_TEXTURE0);
}

void GraphicsDevice::SetState(const ShaderDescription& shader, const Material& material, bool isBlended, bool isMirrored) {
  int cull = shader.Cull;
  for (const char* name : {"_Cull", "_CullMode", "CullingMode"})
    if (material.HasProperty(name)) cull = static_cast<int>(material.GetFloat(name));
  if (cull == 0) {
    glDisable(GL_CULL_FACE);
  } else {
    glEnable(GL_CULL_FACE);
    glCullFace(cull == 1 ? GL_FRONT : GL_BACK);
  }
  glFrontFace(isMirrored ? GL_CCW : GL_CW);
  isBlended ? glEnable(GL_BLEND) : glDisable(GL_BLEND);
  glDepthMask(shader.WritesDepth.value_or(!isBlended));
  shader.TestsDepth ? glEnable(GL_DEPTH_TEST) : glDisable(GL_DEPTH_TEST);
}

void GraphicsDevice::SetCameraUniforms(const Matrix4& view, const Matrix4& projection, const Vector3& eye, const Vector2& pixels) {
  _cameraValues["ViewProjection"] = projection * view;
  _cameraValues["CameraPosition"] = Vector4(eye, 1);
  _cameraValues["ScreenPixels"] = Vector4(pixels, 0, 0);
  _cameraValues["Time"] = static_cast<float>(std::fmod(CurrentClock().FrameSeconds(), 3600));
}

unsigned GraphicsDevice::FramebufferOf(const Texture& target) {
  const TexturePtr alias(std::shared_ptr<void>(), const_cast<Texture*>(&target));
  TextureOf(alias);
  const auto onDevice = std::static_pointer_cast<TextureOnDevice>(target._onDevice);
  if (!onDevice->Framebuffer) {
    glGenFramebuffers(1, &onDevice->Framebuffer);
    glGenRenderbuffers(1, &onDevice->Depth);
    glBindRenderbuffer(GL_RENDERBUFFER, onDevice->Depth);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, target.Width(), target.Height());
    glBindFramebuffer(GL_FRAMEBUFFER, onDevice->Framebuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, onDevice->Id, 0);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, onDevice->Depth);
  }
  return onDevice->Framebuffer;
}

void GraphicsDevice::DrawCamera(const Camera& camera, const CanvasDrawings& worldCanvases) {
  const Vector2 pixels = camera.PixelSize();
  glBindFramebuffer(GL_FRAMEBUFFER, camera.TargetTexture ? FramebufferOf(*camera.TargetTexture) : 0);
  glViewport(0, 0, static_cast<GLsizei>(pixels.x), static_cast<GLsizei>(pixels.y));
  glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
  glDepthMask(GL_TRUE);
  glStencilMask(0xFF);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
  const Colour& clear = camera.ClearColour;
  glClearColor(clear.R, clear.G, clear.B, clear.A);
  if (camera.ClearMode != Camera::Clear::Nothing)
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (camera.ClearMode == Camera::Clear::DepthOnly ? 0u : GL_COLOR_BUFFER_BIT));
  SetCameraUniforms(camera.ViewMatrix(), camera.ProjectionMatrix(), camera.Object().Position(), pixels);
  if (camera.ClearMode == Camera::Clear::Background) DrawBackground();

  DrawList list(camera, CurrentClock().FrameCount());
  DrawItems(list.Sorted());
  _statistics.Objects += list.ObjectCount();
  const Matrix4 toClip = camera.ProjectionMatrix() * camera.ViewMatrix();
  for (const auto& canvas : worldCanvases)
    if (camera.LayerMask >> canvas->Layer & 1) DrawCanvas(*canvas, toClip);
  if (camera.TargetTexture) camera.TargetTexture->_isDrawnTo = true;
}

void GraphicsDevice::DrawBackground() {
  static const Material background("CameraBackground");
  const ShaderDescription& shader = DescribeShader(background.Shader());
  SetState(shader, background, false, false);
  Use(ProgramFor(background.Shader(), {}), background);
  BindMesh(*QuadMesh());
  glVertexAttrib4f(INSTANCE_TINT, 1, 1, 1, 1);
  glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);
  ++_statistics.DrawCalls;
}

void GraphicsDevice::DrawItems(const std::vector<DrawItem>& items) {
  std::vector<Instance> instances;
  instances.reserve(items.size());
  for (const DrawItem& item : items) instances.push_back({item.Place, item.Tint});
  glBindBuffer(GL_ARRAY_BUFFER, _instances);
  Upload(GL_ARRAY_BUFFER, instances, GL_STREAM_DRAW);

  for (std::size_t first = 0; first < items.size();) {
    const DrawItem& item = items[first];
    std::size_t end = first + 1;
    while (end < items.size() && items[end].Key == item.Key && items[end].Shape == item.Shape && items[end].Queue == item.Queue) ++end;
    const Material& material = *item.Look;
    SetState(DescribeShader(material.Shader()), material, item.IsBlended, item.IsMirrored);
    Use(ProgramFor(material.Shader(), material._keywords), material);
    BindMesh(*item.Shape);
    glBindBuffer(GL_ARRAY_BUFFER, _instances);
    const std::size_t start = first * sizeof(Instance);
    for (GLuint column = 0; column < 4; ++column)
      PointTo(static_cast<Attribute>(INSTANCE_PLACE + column), 4, GL_FLOAT, sizeof(Instance), start + column * sizeof(Vector4), 1);
    PointTo(INSTANCE_TINT, 4, GL_FLOAT, sizeof(Instance), start + offsetof(Instance, Tint), 1);

    const Submesh& submesh = item.Shape->Data().Submeshes[item.Submesh];
    const auto onDevice = std::static_pointer_cast<MeshOnDevice>(item.Shape->_onDevice);
    const GLenum topology = submesh.Topology == MeshTopology::Triangles ? GL_TRIANGLES
                            : submesh.Topology == MeshTopology::Lines   ? GL_LINES
                                                                        : GL_POINTS;
    const auto count = static_cast<GLsizei>(submesh.Indices.size());
    glDrawElementsInstanced(topology, count, onDevice->HasShortIndices ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT,
                            reinterpret_cast<const void*>(onDevice->SubmeshStarts[item.Submesh]), static_cast<GLsizei>(end - first));
    ++_statistics.DrawCalls;
    _statistics.Triangles += count / 3 * static_cast<int>(end - first);
    first = end;
  }
}

void GraphicsDevice::DrawOverlays(const CanvasDrawings& canvases) {
  const Vector2 pixels = ScreenSize();
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  glViewport(0, 0, static_cast<GLsizei>(pixels.x), static_cast<GLsizei>(pixels.y));
  glStencilMask(0xFF);
  glClear(GL_STENCIL_BUFFER_BIT);
  const Matrix4 toClip = glm::orthoLH_NO(0.0f, pixels.x, 0.0f, pixels.y, -10000.0f, 10000.0f);
  SetCameraUniforms(Matrix4(1), toClip, Vector3(0), pixels);
  for (const auto& canvas : canvases) DrawCanvas(*canvas, toClip);
}

void GraphicsDevice::DrawCanvas(const CanvasDrawing& canvas, const Matrix4& toClip) {
  static const std::map<CanvasShader, MaterialPtr> MATERIALS{
      {CanvasShader::Image, std::make_shared<Material>("UI/Default")},
      {CanvasShader::Text, std::make_shared<Material>("UI/Text")},
      {CanvasShader::Mask, std::make_shared<Material>("UI/Mask")},
      {CanvasShader::Unmask, std::make_shared<Material>("UI/Mask")},
  };
  _cameraValues["ViewProjection"] = toClip;
  glEnable(GL_BLEND);
  glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
  glDisable(GL_CULL_FACE);
  glDepthMask(GL_FALSE);
  canvas.In == CanvasDrawing::Space::World ? glEnable(GL_DEPTH_TEST) : glDisable(GL_DEPTH_TEST);

  // One upload for the whole canvas.
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const CanvasBatch& batch : canvas.Batches) {
    const auto base = static_cast<std::uint32_t>(vertices.size());
    vertices.insert(vertices.end(), batch.Vertices.begin(), batch.Vertices.end());
    for (const std::uint32_t index : batch.Indices) indices.push_back(base + index);
  }
  glBindVertexArray(_canvasArray);
  glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
  Upload(GL_ARRAY_BUFFER, vertices, GL_STREAM_DRAW);
  Upload(GL_ELEMENT_ARRAY_BUFFER, indices, GL_STREAM_DRAW);

  std::size_t start = 0;
  for (const CanvasBatch& batch : canvas.Batches) {
    const bool isMask = batch.Kind == CanvasShader::Mask || batch.Kind == CanvasShader::Unmask;
    const Material& material = batch.Custom ? *batch.Custom : *MATERIALS.at(batch.Kind);
    if (batch.Picture || !batch.Custom) _cameraValues["_MainTex"] = batch.Picture;
    if (batch.Custom && !batch.Picture) _cameraValues.erase("_MainTex");
    Use(ProgramFor(material.Shader(), material._keywords), material);
    if (batch.MaskDepth > 0 || isMask) {
      glEnable(GL_STENCIL_TEST);
      glStencilFunc(GL_EQUAL, batch.Kind == CanvasShader::Unmask ? batch.MaskDepth + 1 : batch.MaskDepth, 0xFF);
      glStencilOp(GL_KEEP, GL_KEEP, batch.Kind == CanvasShader::Mask ? GL_INCR : batch.Kind == CanvasShader::Unmask ? GL_DECR : GL_KEEP);
    } else {
      glDisable(GL_STENCIL_TEST);
    }
    const GLboolean isColoured = isMask ? GL_FALSE : GL_TRUE;
    glColorMask(isColoured, isColoured, isColoured, isColoured);
    if (batch.ClipPixels) {
      const auto pixel = [](float value) { return static_cast<GLint>(std::lround(value)); };
      const Vector4& clip = *batch.ClipPixels;
      const GLint left = pixel(clip.x), bottom = pixel(clip.y);
      glEnable(GL_SCISSOR_TEST);
      glScissor(left, bottom, std::max(0, pixel(clip.x + clip.z) - left), std::max(0, pixel(clip.y + clip.w) - bottom));
    } else {
      glDisable(GL_SCISSOR_TEST);
    }
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(batch.Indices.size()), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(start * sizeof(std::uint32_t)));
    start += batch.Indices.size();
    ++_statistics.DrawCalls;
    _statistics.Triangles += static_cast<int>(batch.Indices.size() / 3);
  }
  _cameraValues.erase("_MainTex");
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  glDisable(GL_SCISSOR_TEST);
  glDisable(GL_STENCIL_TEST);
}

void GraphicsDevice::ReadBack(const Texture& target) {
  glBindFramebuffer(GL_FRAMEBUFFER, FramebufferOf(target));
  glReadPixels(0, 0, target.Width(), target.Height(), GL_RGBA, GL_UNSIGNED_BYTE, target._image.Rgba.data());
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
