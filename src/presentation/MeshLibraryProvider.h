// Meshes that the records name as symbols: text files in resources/MeshLibrary/Meshes.
#pragma once

#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct MeshLibraryProvider {
  // A new object. std::invalid_argument for a name that is no plain file name or has no file.
  static Ref<SceneObject> CreateMesh(const std::string& fileName);
  // Its picture, a PNG file in resources/MeshLibrary/Images, or the default where there is none.
  static TexturePtr GetMeshSpriteTemplate(const std::string& fileName);
  static TexturePtr DefaultMeshSprite();
};

}  // namespace plom
