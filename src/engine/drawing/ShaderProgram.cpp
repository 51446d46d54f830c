/*
 * Compiles a shader description into a GL program and supplies its uniforms before drawing. The
 * constructor builds and links both stages, then FindUniforms asks the driver which uniforms are
 * active and stores their locations, types, defaults and texture units. Use relies on that list:
 * it looks up a value for each entry by name and hands it to SetTexture or SetUniform. All of this
 * needs a current graphics context.
 */
#include "ShaderProgram.h"

#include <GLES3/gl3.h>

#include <glm/gtc/type_ptr.hpp>

#include "GpuTexture.h"
#include "GraphicsDevice.h"

namespace plom {
namespace {

constexpr std::string_view MAIN_TEXTURE_NAME = "_MainTex";
constexpr std::string_view FONT_ATLAS_NAME = "_FontAtlas";

GLuint CompileShader(GLenum shaderType, const std::string& text) {
  const GLuint shader = glCreateShader(shaderType);
  const char* source = text.c_str();
  glShaderSource(shader, 1, &source, nullptr);
  glCompileShader(shader);
  return shader;
}

template <class Read>
std::string InfoLogOf(GLuint object, Read read) {
  // Longer messages are cut off at this size. The reported length excludes the final zero, so the
  // string is trimmed to the message itself.
  std::string infoLog(4096, '\0');
  GLsizei length = 0;
  read(object, static_cast<GLsizei>(infoLog.size()), &length, infoLog.data());
  infoLog.resize(static_cast<std::size_t>(length));
  return infoLog;
}

template <class T>
const T* ValueAs(const ShaderValue* value) {
  // A value of another type counts as missing, just like a null pointer.
  return value ? std::get_if<T>(value) : nullptr;
}

}  // namespace

ShaderProgram::ShaderProgram(const ShaderDescription& shader, const std::vector<std::string>& keywords)
    : _id(glCreateProgram()) {
  // GLSL demands that #version comes before everything else, so the keywords are defined after it.
  // VERTEX and FRAGMENT let code that is shared by both stages find out which one is being
  // compiled.
  std::string sourceStart = "#version 300 es\n";
  for (const std::string& keyword : keywords) sourceStart += "#define " + keyword + "\n";
  const GLuint vertexShader = CompileShader(GL_VERTEX_SHADER, sourceStart + "#define VERTEX\n" + shader.VertexSource);
  const GLuint fragmentShader =
      CompileShader(GL_FRAGMENT_SHADER, sourceStart + "#define FRAGMENT\n" + shader.FragmentSource);
  glAttachShader(_id, vertexShader);
  glAttachShader(_id, fragmentShader);
  glLinkProgram(_id);
  GLint isLinked = 0;
  // Compile errors need no check of their own, because a program with a broken shader does not
  // link.
  glGetProgramiv(_id, GL_LINK_STATUS, &isLinked);
  std::string compilerMessage;
  if (!isLinked)
    compilerMessage = InfoLogOf(vertexShader, glGetShaderInfoLog) + InfoLogOf(fragmentShader, glGetShaderInfoLog) +
                      InfoLogOf(_id, glGetProgramInfoLog);
  // The shaders are still attached, so GL only marks them for deletion and frees them together
  // with the program.
  glDeleteShader(vertexShader);
  glDeleteShader(fragmentShader);
  if (!isLinked) {
    // The destructor does not run when a constructor throws, so the program must be deleted here.
    glDeleteProgram(_id);
    throw std::runtime_error("it does not compile: " + compilerMessage);
  }
  FindUniforms(shader);
}

ShaderProgram::~ShaderProgram() {
  if (GraphicsDevice::CurrentDeviceNumber() != 0) glDeleteProgram(_id);  // 0: the program was freed with its context
}

void ShaderProgram::FindUniforms(const ShaderDescription& shader) {
  GLint uniformCount = 0;
  glGetProgramiv(_id, GL_ACTIVE_UNIFORMS, &uniformCount);
  int textureUnit = 0;
  for (GLint i = 0; i < uniformCount; ++i) {
    char name[128];
    GLsizei length = 0;
    Uniform uniform{};
    glGetActiveUniform(_id, static_cast<GLuint>(i), sizeof name, &length, &uniform.Count, &uniform.Type, name);
    // Must use the name as GL reported it, before the suffix of arrays is removed for the lookups
    // by name.
    uniform.Location = glGetUniformLocation(_id, name);
    uniform.Name = std::string(name, static_cast<std::size_t>(length));
    uniform.Name = uniform.Name.substr(0, uniform.Name.find('['));  // removes the "[0]" after names of arrays
    if (const ShaderValue* value = FindValue(shader.Defaults, uniform.Name)) uniform.Default = *value;
    // Each sampler gets a unit of its own: if the uniforms at 0 and 3 are samplers, they use units
    // 0 and 1.
    if (uniform.Type == GL_SAMPLER_2D || uniform.Type == GL_SAMPLER_CUBE) uniform.TextureUnit = textureUnit++;
    _uniforms.push_back(std::move(uniform));
  }
}

void ShaderProgram::Use(const Material& material, const ShaderValues& cameraValues, const Texture* mainTexture) const {
  glUseProgram(_id);
  for (const Uniform& uniform : _uniforms) {
    const ShaderValue* value = material.Find(uniform.Name);
    if (!value) value = FindValue(cameraValues, uniform.Name);
    if (!value) value = FindGlobalShaderValue(uniform.Name);
    if (!value && uniform.Default) value = &*uniform.Default;
    if (uniform.Type != GL_SAMPLER_2D && uniform.Type != GL_SAMPLER_CUBE) {
      SetUniform(uniform, value);
      continue;
    }
    // Stays null if the value found is not a texture. SetTexture then chooses a substitute.
    const auto* texture = ValueAs<TexturePtr>(value);
    SetTexture(uniform, mainTexture && uniform.Name == MAIN_TEXTURE_NAME ? mainTexture
                        : texture                                        ? texture->get()
                                                                         : nullptr);
  }
  glActiveTexture(GL_TEXTURE0);
}

void ShaderProgram::SetTexture(const Uniform& uniform, const Texture* texture) {
  const bool isCube = uniform.Type == GL_SAMPLER_CUBE;
  GLuint textureId = 0;
  // The font atlas comes from the device, whatever value was found. Other textures must have
  // pixels and match the sampler's kind. Otherwise a 2D sampler gets the white texture and a cube
  // sampler gets no texture (0).
  if (uniform.Name == FONT_ATLAS_NAME)
    textureId = GraphicsDevice::Current()->FontAtlasTexture();
  else if (texture && texture->IsCube() == isCube && texture->Width() > 0 && texture->Height() > 0)
    textureId = GpuTexture::UploadIfChanged(*texture).Id();
  else if (!isCube)
    textureId = GraphicsDevice::Current()->WhiteTexture();
  glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(uniform.TextureUnit));
  glBindTexture(isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, textureId);
  glUniform1i(uniform.Location, uniform.TextureUnit);
}

// Missing values are written too, as 0, a zero vector or the identity matrix. A GL program keeps
// its uniforms between uses, so skipping them would leave the values of the previously drawn
// material.
void ShaderProgram::SetUniform(const Uniform& uniform, const ShaderValue* value) {
  if (uniform.Type == GL_FLOAT) {
    const auto* number = ValueAs<float>(value);
    glUniform1f(uniform.Location, number ? *number : 0);
  } else if (uniform.Type == GL_FLOAT_VEC4) {
    const auto* vector = ValueAs<Vector4>(value);
    glUniform4fv(uniform.Location, 1, glm::value_ptr(vector ? *vector : Vector4(0)));
  } else if (uniform.Type == GL_FLOAT_MAT4) {
    const auto* matrix = ValueAs<Matrix4>(value);
    glUniformMatrix4fv(uniform.Location, 1, GL_FALSE, glm::value_ptr(matrix ? *matrix : Matrix4(1)));
  }
}

}  // namespace plom
