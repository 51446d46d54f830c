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
    bool IsOpaque = true;                    // true: the alpha of its colours and textures is ignored
    std::uint32_t TextureCoordinateSet = 0;  // number of the set that its textures use
  };
  const Surface& SurfaceOfMaterial(const GltfIndex& material);  // a plain surface if material is nullopt

 private:
  // Surfaces whose textures have the same key share one texture.
  struct TextureKey {
    std::uint32_t ImageIndex;
    bool IsAlphaIgnored;
    Texture::WrapModes WrapModes;
    auto operator<=>(const TextureKey&) const = default;
  };
  Surface ReadSurface(const GltfMaterial& material);
  void SetTextureMaps(const GltfMaterial& material, Surface& surface);
  TexturePtr FindOrReadTexture(const GltfTextureReference& reference, bool isAlphaIgnored);
  TexturePtr ReadTexture(const TextureKey& textureKey) const;

  const GlbFile& _file;
  std::map<GltfIndex, Surface> _surfaces;
  std::map<TextureKey, TexturePtr> _textures;
};

Colour LinearToGamma(const Vector4& linear);

}  // namespace plom
