#include "ShaderLibrary.h"

#include <map>

#include "EngineLog.h"
#include "Files.h"
#include "Graphics.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view DIRECTIVE = "//@ ";
constexpr const char* STANDARD = "Standard";

std::filesystem::path FileOf(const std::string& name) {
  return ResourceFolder() / "shaders" / (Replace(Replace(name, "/", "-"), " ", "") + ".glsl");
}

ShaderDescription Parse(const std::string& text) {
  ShaderDescription shader;
  std::string* part = nullptr;
  for (const std::string& line : Split(text, '\n')) {
    if (!line.starts_with(DIRECTIVE)) {
      if (part) *part += line + "\n";
      continue;
    }
    const auto words = Split(Trim(std::string_view(line).substr(DIRECTIVE.size())), ' ');
    const std::string value = words.size() > 1 ? words[1] : "";
    if (words[0] == "vertex") part = &shader.Vertex;
    else if (words[0] == "fragment") part = &shader.Fragment;
    else if (words[0] == "queue") shader.Queue = static_cast<int>(ParseInteger(value).value_or(2000));
    else if (words[0] == "cull") shader.Cull = value == "off" ? 0 : value == "front" ? 1 : 2;
    else if (words[0] == "blend") shader.Blend = value == "on";
    else if (words[0] == "depth-write") shader.WritesDepth = value == "on";
    else if (words[0] == "depth-test") shader.TestsDepth = value == "on";
    else throw std::runtime_error("unknown line: " + line);
  }
  return shader;
}

}  // namespace

const ShaderDescription& DescribeShader(const std::string& name) {
  static std::map<std::string, ShaderDescription> shaders;
  const auto known = shaders.find(name);
  if (known != shaders.end()) return known->second;
  try {
    return shaders[name] = Parse(ReadFile(FileOf(name)));
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Error, "The shader \"" + name + "\" cannot be used: " + error.what());
    return shaders[name] = name == STANDARD ? ShaderDescription() : DescribeShader(STANDARD);
  }
}

const std::string& CommonShaderText() {
  static const std::string text = ReadFile(ResourceFolder() / "shaders" / "Common.glsl");
  return text;
}

}  // namespace plom
