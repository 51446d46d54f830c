// A binary glTF 2.0 file: its description, and its numbers once it has been checked that they are there.
#pragma once

#include "BimApiClient.h"
#include "Json.h"
#include "Placement.h"

namespace plom {

// The parts of the description that a model is made of. Numbers are places in the lists of GltfDescription.
using GltfIndex = std::optional<std::uint32_t>;

struct GltfBuffer {
  std::optional<std::string> Uri;
};
PLOM_DESCRIBE(GltfBuffer, Uri)

struct GltfBufferView {
  std::uint32_t Buffer = 0, ByteOffset = 0, ByteLength = 0, ByteStride = 0;
};
PLOM_DESCRIBE(GltfBufferView, Buffer, ByteOffset, ByteLength, ByteStride)

struct GltfAccessor {
  GltfIndex BufferView;
  std::uint32_t ByteOffset = 0, ComponentType = 0, Count = 0;
  bool Normalized = false;
  std::string Type;
  std::optional<JsonNode> Sparse;
};
PLOM_DESCRIBE(GltfAccessor, BufferView, ByteOffset, ComponentType, Count, Normalized, Type, Sparse)

struct GltfAttributes {
  GltfIndex Position, Normal, TextureCoordinate, Colour;
};
PLOM_DESCRIBE(GltfAttributes, (Position, "POSITION"), (Normal, "NORMAL"), (TextureCoordinate, "TEXCOORD_0"),
              (Colour, "COLOR_0"))

struct GltfPrimitive {
  GltfAttributes Attributes;
  GltfIndex Indices, Material;
  std::uint32_t Mode = 4;  // triangles
};
PLOM_DESCRIBE(GltfPrimitive, Attributes, Indices, Material, Mode)

struct GltfMesh {
  std::string Name;
  std::vector<GltfPrimitive> Primitives;
};
PLOM_DESCRIBE(GltfMesh, Name, Primitives)

struct GltfNode {
  std::string Name;
  GltfIndex Mesh;
  std::vector<std::uint32_t> Children;
  std::vector<float> Matrix, Translation, Rotation, Scale;
};
PLOM_DESCRIBE(GltfNode, Name, Mesh, Children, Matrix, Translation, Rotation, Scale)

struct GltfScene {
  std::vector<std::uint32_t> Nodes;
};
PLOM_DESCRIBE(GltfScene, Nodes)

// How a picture lies on the surface: scaled, turned, then moved.
struct GltfTextureTransform {
  std::vector<float> Offset, Scale;
  float Rotation = 0;
  std::uint32_t TexCoord = 0;
  auto operator<=>(const GltfTextureTransform&) const = default;
};
PLOM_DESCRIBE(GltfTextureTransform, Offset, Scale, Rotation, TexCoord)

struct GltfTextureExtensions {
  std::optional<GltfTextureTransform> Transform;
};
PLOM_DESCRIBE(GltfTextureExtensions, (Transform, "KHR_texture_transform"))

struct GltfTextureReference {
  std::uint32_t Index = 0, TexCoord = 0;
  float Scale = 1;  // of a map of normals
  GltfTextureExtensions Extensions;
};
PLOM_DESCRIBE(GltfTextureReference, Index, TexCoord, Scale, Extensions)

// Both ways to tell a surface's colour; of the one, the names are other than of the other.
struct GltfSurface {
  std::vector<float> Colour;
  std::optional<GltfTextureReference> Picture;
};
struct GltfMetallicSurface : GltfSurface {
  float MetallicFactor = 1, RoughnessFactor = 1;
  std::optional<GltfTextureReference> MetallicRoughnessTexture;
};
PLOM_DESCRIBE(GltfMetallicSurface, (Colour, "baseColorFactor"), (Picture, "baseColorTexture"), MetallicFactor,
              RoughnessFactor, MetallicRoughnessTexture)
struct GltfSpecularSurface : GltfSurface {
  float GlossinessFactor = 1;
  std::optional<GltfTextureReference> SpecularGlossinessTexture;
};
PLOM_DESCRIBE(GltfSpecularSurface, (Colour, "diffuseFactor"), (Picture, "diffuseTexture"), GlossinessFactor,
              SpecularGlossinessTexture)

struct GltfMaterialExtensions {
  std::optional<GltfSpecularSurface> Specular;
};
PLOM_DESCRIBE(GltfMaterialExtensions, (Specular, "KHR_materials_pbrSpecularGlossiness"))

struct GltfMaterial {
  std::optional<GltfMetallicSurface> PbrMetallicRoughness;
  std::optional<GltfTextureReference> NormalTexture, OcclusionTexture, EmissiveTexture;
  std::vector<float> EmissiveFactor;
  std::string AlphaMode = "OPAQUE";
  float AlphaCutoff = 0.5f;
  bool DoubleSided = false;
  GltfMaterialExtensions Extensions;
};
PLOM_DESCRIBE(GltfMaterial, PbrMetallicRoughness, NormalTexture, OcclusionTexture, EmissiveTexture, EmissiveFactor,
              AlphaMode, AlphaCutoff, DoubleSided, Extensions)

struct GltfTexture {
  GltfIndex Source;
};
PLOM_DESCRIBE(GltfTexture, Source)

struct GltfImage {
  GltfIndex BufferView;
};
PLOM_DESCRIBE(GltfImage, BufferView)

struct GltfDescription {
  std::vector<std::string> ExtensionsRequired;
  std::uint32_t Scene = 0;
  std::vector<GltfScene> Scenes;
  std::vector<GltfNode> Nodes;
  std::vector<GltfMesh> Meshes;
  std::vector<GltfMaterial> Materials;
  std::vector<GltfTexture> Textures;
  std::vector<GltfImage> Images;
  std::vector<GltfAccessor> Accessors;
  std::vector<GltfBufferView> BufferViews;
  std::vector<GltfBuffer> Buffers;
};
PLOM_DESCRIBE(GltfDescription, ExtensionsRequired, Scene, Scenes, Nodes, Meshes, Materials, Textures, Images, Accessors,
              BufferViews, Buffers)

// The entry of that number; std::runtime_error when there is none.
template <class T>
const T& EntryOf(const std::vector<T>& list, std::uint32_t index) {
  if (index >= list.size()) throw std::runtime_error("The model refers to something that it does not have.");
  return list[index];
}

class GlbFile {
 public:
  explicit GlbFile(BytesPtr bytes);

  GltfDescription Description;
  std::size_t Size() const { return _bytes->size(); }

  std::string_view BytesOf(std::uint32_t bufferView) const;
  std::uint32_t CountOf(std::uint32_t accessor) const { return EntryOf(Description.Accessors, accessor).Count; }
  std::vector<std::uint32_t> ReadIndices(std::uint32_t accessor) const;
  // Of the chosen entries, in rising order; what an entry has too few of keeps the value of otherwise.
  std::vector<Vector4> ReadVectors(std::uint32_t accessor, const std::vector<std::uint32_t>& chosen,
                                   const Vector4& otherwise) const;

 private:
  struct Entries {
    const char* Start;
    std::size_t Stride, ComponentCount;
  };
  Entries Find(const GltfAccessor& accessor) const;

  const BytesPtr _bytes;
  std::string_view _binary;
};

}  // namespace plom
