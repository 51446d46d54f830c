#include "ObjExporter.h"

#include <charconv>

#include "Files.h"

namespace plom {
namespace {

// Adds a number with up to 7 digits, such as "1.5" or "1E-05". The decimal separator is a point in all languages.
void AddNumber(std::string& text, float value) {
  std::array<char, 32> digits{};
  const auto end =
      std::to_chars(digits.data(), digits.data() + digits.size(), value, std::chars_format::general, 7).ptr;
  std::replace(digits.data(), end, 'e', 'E');
  text.append(digits.data(), end);
}

// Adds a line with the command "v" or "vn" and a vector. Negates x, because OBJ files are right-handed and the scene is
// left-handed.
void AddVector(std::string& text, const char* command, const Vector3& vector) {
  text += command;
  for (const float value : {-vector.x, vector.y, vector.z}) {
    text += ' ';
    AddNumber(text, value + 0.0f);  // avoids "-0"
  }
  text += '\n';
}

}  // namespace

std::string ObjExporter::MeshToString(MeshRenderer& mesh, float rotationDegrees) {
  constexpr float HALF_TURN = 180;
  SceneObject& object = mesh.Object();
  object.SetLocalRotation(object.LocalRotation() * FromEuler({0, HALF_TURN + rotationDegrees, 0}));
  const MeshData& meshData = mesh.SharedMesh()->Data();
  std::string text = "g " + object.Name() + "\n";
  for (const Vector3& position : meshData.Positions) AddVector(text, "v", object.ToWorld(position));
  text += '\n';
  for (const Vector3& normal : meshData.Normals) AddVector(text, "vn", object.Rotation() * normal);
  const std::string materialName = mesh.SharedMaterial() ? mesh.SharedMaterial()->Shader() : "Standard";
  for (const Submesh& submesh : meshData.Submeshes) {
    text += "\nusemtl " + materialName + "\nusemap " + materialName + "\n";
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3) {
      text += 'f';
      for (const std::size_t vertex : {i + 1, i, i + 2}) {  // reversed winding order, because x is negated
        const std::string index = std::to_string(submesh.Indices[vertex] + 1);
        text += " " + index + "//" + index;
      }
      text += '\n';
    }
  }
  return text;
}

void ObjExporter::MeshToFile(MeshRenderer& mesh, const std::filesystem::path& file, float rotationDegrees) {
  ReplaceFile(file, MeshToString(mesh, rotationDegrees));
}

}  // namespace plom
