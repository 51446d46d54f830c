/*
 * Turns shader files into descriptions and keeps them for the rest of the run. DescribeShader
 * looks in its map first and creates a ShaderReader only for a name it has not seen. The reader
 * starts both sources with the common code, then goes through the common file and the shader's own
 * file line by line: directives fill the description, other lines go to the part that was opened
 * last. Problems in a file are thrown as exceptions, which DescribeShader turns into a log entry
 * and a substitute.
 */
#include "ShaderLibrary.h"

#include <sstream>

#include "EngineLog.h"
#include "Files.h"
#include "Graphics.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view DIRECTIVE_PREFIX = "//@ ";
constexpr const char* STANDARD_SHADER = "Standard";

std::string ReadShaderFile(const std::string& name) {
  // Slashes become hyphens and blanks vanish: "Text/Two Sided" is read from Text-TwoSided.glsl.
  return ReadFile(ResourceFolder() / "shaders" / (Replace(Replace(name, "/", "-"), " ", "") + ".glsl"));
}

class ShaderReader {
 public:
  ShaderDescription Read(const std::string& name) {
    const std::string commonCode = ReadShaderFile("Common");
    _shader.VertexSource = _shader.FragmentSource = commonCode;
    ReadLines(commonCode);
    ReadLines(ReadShaderFile(name));
    if (!_hasVertexPart || !_hasFragmentPart) throw std::runtime_error("it has no vertex or no fragment part.");
    // Moves the description out, so a reader is good for one call of Read.
    return std::move(_shader);
  }

 private:
  void ReadLines(const std::string& text) {
    int lineNumber = 0;
    // Null until a part starts, so text above the first part is dropped. It is local to the call,
    // so an included file cannot change the part of the file that includes it.
    std::string* currentPartSource = nullptr;
    for (const std::string& line : Split(text, '\n')) {
      ++lineNumber;
      if (!line.starts_with(DIRECTIVE_PREFIX)) {
        if (currentPartSource) *currentPartSource += line + "\n";
        continue;
      }
      // For "//@ queue 3000", the directive is "queue", and "3000" stays in the stream for
      // ApplyDirective.
      std::istringstream words(line.substr(DIRECTIVE_PREFIX.size()));
      std::string directive;
      words >> directive;
      if (directive == "vertex" || directive == "fragment") {
        (directive == "vertex" ? _hasVertexPart : _hasFragmentPart) = true;
        currentPartSource = directive == "vertex" ? &_shader.VertexSource : &_shader.FragmentSource;
        // Makes compiler errors refer to the file's line numbers.
        *currentPartSource += "#line " + std::to_string(lineNumber + 1) + "\n";
      } else if (!ApplyDirective(directive, words)) {
        throw std::runtime_error("line " + std::to_string(lineNumber) + " is not understood: " + line);
      }
    }
  }

  bool ApplyDirective(const std::string& directive, std::istringstream& arguments) {
    std::string firstArgument;
    arguments >> firstArgument;
    const bool isOn = firstArgument == "on";
    if (directive == "queue")
      _shader.Queue = ParseWholeNumber(firstArgument);
    else if (directive == "cull")
      _shader.CulledSide = firstArgument == "off" ? 0 : firstArgument == "front" ? 1 : 2;
    else if (directive == "blend")
      _shader.Blends = isOn;
    else if (directive == "fade")
      _shader.OpacityProperty = firstArgument;
    else if (directive == "depth-write")
      _shader.WritesDepth = isOn;
    else if (directive == "depth-test")
      _shader.TestsDepth = isOn;
    else if (directive == "cut")
      _shader.UsesClipPlane = isOn;
    else if (directive == "around")
      _shader.OutlineCopies = ParseWholeNumber(firstArgument);
    else if (directive == "keyword")
      _shader.Keywords.insert(firstArgument);
    else if (directive == "default")
      _shader.Defaults[firstArgument] = ParseShaderValue(arguments);
    else if (directive == "include")
      IncludeFile(firstArgument);
    else
      return false;
    return true;
  }

  void IncludeFile(const std::string& name) {
    const std::string text = ReadShaderFile(name);
    // Applies the directives of the included file. Its complete text is then appended as well,
    // where the directive lines are mere GLSL comments.
    ReadLines(text);
    _shader.FragmentSource += "#line 1\n" + text;
  }

  static int ParseWholeNumber(const std::string& text) {
    const auto number = ParseInteger(text);
    if (!number) throw std::runtime_error("\"" + text + "\" should be a whole number.");
    return static_cast<int>(*number);
  }

  static ShaderValue ParseShaderValue(std::istringstream& numbers) {
    std::vector<float> parsedNumbers;
    // Stops at the end of the line or at the first word that is not a number. "0.5" gives a float,
    // "1 0 0 1" a Vector4.
    for (float number; numbers >> number;) parsedNumbers.push_back(number);
    if (parsedNumbers.size() == 1) return parsedNumbers[0];
    if (parsedNumbers.size() == 4)
      return Vector4(parsedNumbers[0], parsedNumbers[1], parsedNumbers[2], parsedNumbers[3]);
    throw std::runtime_error("a default needs one number or four.");
  }

  ShaderDescription _shader;
  bool _hasVertexPart = false, _hasFragmentPart = false;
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
    // Failures are stored too, so each is logged once. The standard shader falls back to an empty
    // description, which ends the recursion. References returned earlier stay valid, because a
    // std::map does not move its entries.
    return shaders[name] = name == STANDARD_SHADER ? ShaderDescription() : DescribeShader(STANDARD_SHADER);
  }
}

}  // namespace plom
