/*
 * Turns a file name from a record into a scene object with a mesh, or into a picture. Both check
 * the name before they touch the disk, but a missing mesh throws, while a missing picture is
 * replaced by the default one. Parsed meshes are kept by name and shared by the objects made from
 * them.
 */
#include "MeshLibraryProvider.h"

#include <sstream>

#include "Files.h"
#include "Graphics.h"
#include "Rays.h"
#include "Renderer.h"
#include "SymbolsCache.h"
#include "Text.h"

namespace plom {
namespace {

// False if the name could lead out of the folder. The names in records come from servers, so they may be unsafe.
bool IsSafeFileName(const std::string& fileName) {
  return fileName.find_first_of("/\\") == std::string::npos && !fileName.starts_with('.');
}

std::filesystem::path PicturePath(const std::string& fileName) {
  return ResourceFolder() / "MeshLibrary" / "Images" / (fileName + ".png");
}

// Reads vertices ("v X Y Z") and clockwise faces ("f A B C …", vertex numbers from 1) from a text file.
MeshData ReadMesh(const std::string& text) {
  std::vector<Vector3> vertices;
  MeshData mesh;
  for (const std::string& line : Split(text, '\n')) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    if (command == "v") {
      Vector3 vertex;
      words >> vertex.x >> vertex.y >> vertex.z;
      vertices.push_back(vertex);
    } else if (command == "f") {
      std::vector<std::size_t> faceVertices;
      for (std::size_t vertexIndex; words >> vertexIndex;) faceVertices.push_back(vertexIndex - 1);
      // Splits the face into a fan around its first vertex, which suits convex faces: "f 1 2 3 4"
      // gives the triangles 1 2 3 and 1 3 4. Faces with fewer than three vertices give none.
      for (std::size_t i = 1; i + 1 < faceVertices.size(); ++i)
        for (const std::size_t vertexIndex : {faceVertices[0], faceVertices[i], faceVertices[i + 1]}) {
          // Triangles share no positions, so each can have the normal of its own face; a
          // quadrilateral adds 6 positions.
          mesh.Indices().push_back(static_cast<std::uint32_t>(mesh.Positions.size()));
          // Throws std::out_of_range unless the vertex was read before this face. The number 0
          // wraps around to a huge index and is rejected too.
          mesh.Positions.push_back(vertices.at(vertexIndex));
        }
    }
  }
  mesh.RecalculateNormals();
  return mesh;
}

}  // namespace

TexturePtr MeshLibraryProvider::GetMeshSpriteTemplate(const std::string& fileName) {
  const TexturePtr picture = IsSafeFileName(fileName) ? LoadPNG(PicturePath(fileName)) : nullptr;
  return picture ? picture : DefaultMeshSprite();
}

TexturePtr MeshLibraryProvider::DefaultMeshSprite() {
  static const TexturePtr picture = LoadPNG(PicturePath("default"));
  return picture;
}

Ref<SceneObject> MeshLibraryProvider::CreateMeshObject(const std::string& fileName) {
  const auto path = ResourceFolder() / "MeshLibrary" / "Meshes" / (fileName + ".obj");
  if (!IsSafeFileName(fileName) || !std::filesystem::exists(path))
    throw std::invalid_argument("File with name '" + fileName + "' does not exist.");
  static std::map<std::string, MeshPtr> meshes;
  MeshPtr& mesh = meshes[fileName];
  // If reading fails, the entry stays null and the next call tries again.
  if (!mesh) mesh = std::make_shared<Mesh>(ReadMesh(ReadFile(path)));
  auto object = SceneObject::Create(fileName);
  object->Add<MeshRenderer>().SetSharedMesh(mesh);
  object->Add<MeshCollider>();
  return object;
}

}  // namespace plom
