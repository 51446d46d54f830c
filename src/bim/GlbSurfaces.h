// Reads the materials of a glTF file, with their textures.
#pragma once

#include "BinConverter.h"
#include "GlbFile.h"

namespace plom {

class GlbSurfaces {
 public:
  explicit GlbSurfaces(const GlbFile& file) : _file(file) {}

  struct Surface {
    MaterialDescription Appearance;
    bool IsOpaque = true;          // true: the alpha of its colours and textures is ignored
    std::uint32_t TextureSet = 0;  // the set of texture coordinates that its textures use
  };
  const Surface& Of(const GltfIndex& material);  // nullopt: a plain surface

 private:
  // Several surfaces can share a texture with the same key.
  struct TextureKey {
    std::uint32_t Image;
    bool IsSolid;  // the alpha of the image is ignored
    Texture::Wraps Wraps;
    auto operator<=>(const TextureKey&) const = default;
  };
  Surface Read(const GltfMaterial& material);
  void SetMaps(const GltfMaterial& material, Surface& surface);
  TexturePtr FindTexture(const GltfTextureReference& reference, bool isSolid);
  TexturePtr Read(const TextureKey& key) const;

  const GlbFile& _file;
  std::map<GltfIndex, Surface> _surfaces;
  std::map<TextureKey, TexturePtr> _textures;
};

Colour ToGamma(const Vector4& linear);

}  // namespace plom
