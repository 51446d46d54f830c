#include "ShaderLibrary.h"

#include <sstream>

#include "EngineLog.h"
#include "Files.h"
#include "Graphics.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view DIRECTIVE = "//@ ";
constexpr const char* STANDARD = "Standard";

std::string ReadShaderFile(const std::string& name) {
  return ReadFile(ResourceFolder() / "shaders" / (Replace(Replace(name, "/", "-"), " ", "") + ".glsl"));
}

class ShaderReader {
 public:
  ShaderDescription Read(const std::string& name) {
    const std::string common = ReadShaderFile("Common");
    _shader.Vertex = _shader.Fragment = common;
    ReadLines(common);
    ReadLines(ReadShaderFile(name));
    if (!_hasVertex || !_hasFragment) throw std::runtime_error("it has no vertex or no fragment part.");
    return std::move(_shader);
  }

 private:
  void ReadLines(const std::string& text) {
    int number = 0;
    std::string* part = nullptr;
    for (const std::string& line : Split(text, '\n')) {
      ++number;
      if (!line.starts_with(DIRECTIVE)) {
        if (part) *part += line + "\n";
        continue;
      }
      std::istringstream words(line.substr(DIRECTIVE.size()));
      std::string word;
      words >> word;
      if (word == "vertex" || word == "fragment") {
        (word == "vertex" ? _hasVertex : _hasFragment) = true;
        part = word == "vertex" ? &_shader.Vertex : &_shader.Fragment;
        *part += "#line " + std::to_string(number + 1) + "\n";  // so that compiler errors have the file's line numbers
      } else if (!Apply(word, words)) {
        throw std::runtime_error("line " + std::to_string(number) + " is not understood: " + line);
      }
    }
  }

  bool Apply(const std::string& word, std::istringstream& rest) {
    std::string value;
    rest >> value;
    const bool isOn = value == "on";
    if (word == "queue")
      _shader.Queue = NumberOf(value);
    else if (word == "cull")
      _shader.Cull = value == "off" ? 0 : value == "front" ? 1 : 2;
    else if (word == "blend")
      _shader.Blend = isOn;
    else if (word == "fade")
      _shader.Fade = value;
    else if (word == "depth-write")
      _shader.WritesDepth = isOn;
    else if (word == "depth-test")
      _shader.TestsDepth = isOn;
    else if (word == "cut")
      _shader.UsesClipPlane = isOn;
    else if (word == "around")
      _shader.OutlineCopies = NumberOf(value);
    else if (word == "keyword")
      _shader.Keywords.insert(value);
    else if (word == "default")
      _shader.Defaults[value] = ValueOf(rest);
    else if (word == "include")
      Include(value);
    else
      return false;
    return true;
  }

  void Include(const std::string& name) {
    const std::string text = ReadShaderFile(name);
    ReadLines(text);
    _shader.Fragment += "#line 1\n" + text;
  }

  static int NumberOf(const std::string& text) {
    const auto number = ParseInteger(text);
    if (!number) throw std::runtime_error("\"" + text + "\" should be a whole number.");
    return static_cast<int>(*number);
  }

  static ShaderValue ValueOf(std::istringstream& numbers) {
    std::vector<float> read;
    for (float number; numbers >> number;) read.push_back(number);
    if (read.size() == 1) return read[0];
    if (read.size() == 4) return Vector4(read[0], read[1], read[2], read[3]);
    throw std::runtime_error("a default needs one number or four.");
  }

  ShaderDescription _shader;
  bool _hasVertex = false, _hasFragment = false;
};

}  // namespace

const ShaderDescription& DescribeShader(const std::string& name) {
  static std::map<std::string, ShaderDescription> shaders;
  const auto found = shaders.find(name);
  if (found != shaders.end()) return found->second;
  try {
    return shaders[name] = ShaderReader().Read(name);
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Error, "The shader \"" + name + "\" cannot be used: " + error.what());
    return shaders[name] = name == STANDARD ? ShaderDescription() : DescribeShader(STANDARD);
  }
}

}  // namespace plom
