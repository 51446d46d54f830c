// Loads the meshes that records refer to by name, such as the symbol of a valve. They are text files in
// resources/MeshLibrary/Meshes.
#pragma once

#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct MeshLibraryProvider {
  // Returns a new object. Throws std::invalid_argument if the name contains a path or starts with a dot, or if there is
  // no such file.
  static Ref<SceneObject> CreateMeshObject(const std::string& fileName);
  // Returns the picture of this mesh, a PNG file in resources/MeshLibrary/Images, or the default picture if there is
  // none.
  static TexturePtr GetMeshSpriteTemplate(const std::string& fileName);
  static TexturePtr DefaultMeshSprite();
};

}  // namespace plom
