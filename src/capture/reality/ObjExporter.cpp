#include "ObjExporter.h"

#include <charconv>

#include "Files.h"

namespace plom {
namespace {

// Adds a number with up to 7 digits, such as "1.5" or "1E-05". The decimal separator is a point in all languages.
void AppendNumber(std::string& text, float value) {
  std::array<char, 32> digits{};
  const auto digitsEnd =
      std::to_chars(digits.data(), digits.data() + digits.size(), value, std::chars_format::general, 7).ptr;
  std::replace(digits.data(), digitsEnd, 'e', 'E');
  text.append(digits.data(), digitsEnd);
}

// Adds a line with the command "v" or "vn" and a vector. Negates x, because OBJ files are right-handed and the scene is
// left-handed.
void AppendVector(std::string& text, const char* command, const Vector3& vector) {
  text += command;
  for (const float coordinate : {-vector.x, vector.y, vector.z}) {
    text += ' ';
    AppendNumber(text, coordinate + 0.0f);  // avoids "-0"
  }
  text += '\n';
}

}  // namespace

std::string ObjExporter::MeshToString(MeshRenderer& mesh, float rotationDegrees) {
  constexpr float HALF_TURN = 180;
  SceneObject& meshObject = mesh.Object();
  meshObject.SetLocalRotation(meshObject.LocalRotation() * FromEuler({0, HALF_TURN + rotationDegrees, 0}));
  const MeshData& meshData = mesh.SharedMesh()->Data();
  std::string objText = "g " + meshObject.Name() + "\n";
  for (const Vector3& position : meshData.Positions) AppendVector(objText, "v", meshObject.ToWorld(position));
  objText += '\n';
  for (const Vector3& normal : meshData.Normals) AppendVector(objText, "vn", meshObject.Rotation() * normal);
  const std::string materialName = mesh.SharedMaterial() ? mesh.SharedMaterial()->Shader() : "Standard";
  for (const Submesh& submesh : meshData.Submeshes) {
    objText += "\nusemtl " + materialName + "\nusemap " + materialName + "\n";
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3) {
      objText += 'f';
      for (const std::size_t cornerIndex : {i + 1, i, i + 2}) {  // reversed winding order, because x is negated
        const std::string vertexNumber = std::to_string(submesh.Indices[cornerIndex] + 1);
        objText += " " + vertexNumber + "//" + vertexNumber;
      }
      objText += '\n';
    }
  }
  return objText;
}

void ObjExporter::MeshToFile(MeshRenderer& mesh, const std::filesystem::path& file, float rotationDegrees) {
  ReplaceFile(file, MeshToString(mesh, rotationDegrees));
}

}  // namespace plom
