// How the surfaces of a glTF file look, with their pictures.
#pragma once

#include "BinConverter.h"
#include "GlbFile.h"

namespace plom {

class GlbSurfaces {
 public:
  explicit GlbSurfaces(const GlbFile& file) : _file(file) {}

  struct Surface {
    MaterialDescription Look;
    bool IsOpaque = true;          // whatever its colours and pictures tell
    std::uint32_t TextureSet = 0;  // of the vertices' texture places: those by which its pictures lie
  };
  const Surface& Of(const GltfIndex& material);  // none: a plain one

 private:
  // Of an image in the file, however many surfaces show it.
  struct PictureKey {
    std::uint32_t Image;
    bool IsSolid;  // without its alpha
    Texture::Wraps Wraps;
    auto operator<=>(const PictureKey&) const = default;
  };
  Surface Read(const GltfMaterial& material);
  void SetMaps(const GltfMaterial& material, Surface& surface);
  TexturePtr PictureOf(const GltfTextureReference& reference, bool isSolid);
  TexturePtr Read(const PictureKey& key) const;

  const GlbFile& _file;
  std::map<GltfIndex, Surface> _surfaces;
  std::map<PictureKey, TexturePtr> _pictures;
};

Colour ToGamma(const Vector4& linear);

}  // namespace plom
