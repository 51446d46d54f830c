// Reads binary glTF 2.0 files. Before it reads numbers, it checks that they are inside the file.
#pragma once

#include "BimApiClient.h"
#include "Json.h"
#include "Placement.h"

namespace plom {

// The parts of the file's JSON that define a model. Members such as Mesh, Skin and BufferView are indices in the lists
// of GltfDescription.
using GltfIndex = std::optional<std::uint32_t>;
using GltfAttributes = JsonMap<std::uint32_t>;  // accessor by attribute, such as "POSITION" or "TEXCOORD_1"

struct GltfBuffer {
  std::optional<std::string> Uri;
};
PLOM_DESCRIBE(GltfBuffer, Uri)

struct GltfCompressedView {
  std::uint32_t Buffer = 0, ByteOffset = 0, ByteLength = 0, ByteStride = 0, Count = 0;
  std::string Mode, Filter;
};
PLOM_DESCRIBE(GltfCompressedView, Buffer, ByteOffset, ByteLength, ByteStride, Count, Mode, Filter)

struct GltfBufferViewExtensions {
  std::optional<GltfCompressedView> Compressed;
};
PLOM_DESCRIBE(GltfBufferViewExtensions, (Compressed, "EXT_meshopt_compression"))

struct GltfBufferView {
  std::uint32_t Buffer = 0, ByteOffset = 0, ByteLength = 0, ByteStride = 0;
  GltfBufferViewExtensions Extensions;
};
PLOM_DESCRIBE(GltfBufferView, Buffer, ByteOffset, ByteLength, ByteStride, Extensions)

// A sparse accessor replaces some of its entries. The file stores the indices of these entries, in ascending order, and
// their new values.
struct GltfSparseIndices {
  std::uint32_t BufferView = 0, ByteOffset = 0, ComponentType = 0;
};
PLOM_DESCRIBE(GltfSparseIndices, BufferView, ByteOffset, ComponentType)
struct GltfSparseValues {
  std::uint32_t BufferView = 0, ByteOffset = 0;
};
PLOM_DESCRIBE(GltfSparseValues, BufferView, ByteOffset)
struct GltfSparse {
  std::uint32_t Count = 0;
  GltfSparseIndices Indices;
  GltfSparseValues Values;
};
PLOM_DESCRIBE(GltfSparse, Count, Indices, Values)

struct GltfAccessor {
  GltfIndex BufferView;
  std::uint32_t ByteOffset = 0, ComponentType = 0, Count = 0;
  bool Normalized = false;
  std::string Type;
  std::optional<GltfSparse> Sparse;
};
PLOM_DESCRIBE(GltfAccessor, BufferView, ByteOffset, ComponentType, Count, Normalized, Type, Sparse)

struct GltfCompressedMesh {
  std::uint32_t BufferView = 0;
  GltfAttributes Attributes;  // ids of the attributes in the compressed data
};
PLOM_DESCRIBE(GltfCompressedMesh, BufferView, Attributes)
struct GltfPrimitiveExtensions {
  std::optional<GltfCompressedMesh> Compressed;
};
PLOM_DESCRIBE(GltfPrimitiveExtensions, (Compressed, "KHR_draco_mesh_compression"))

enum class GltfMode { Points, Lines, LineLoop, LineStrip, Triangles, TriangleStrip, TriangleFan };

// Each morph target in Targets has offsets. They are multiplied by the target's weight and added to the vertices.
struct GltfPrimitive {
  GltfAttributes Attributes;
  std::vector<GltfAttributes> Targets;
  GltfIndex Indices, Material;
  std::uint32_t Mode = static_cast<std::uint32_t>(GltfMode::Triangles);
  GltfPrimitiveExtensions Extensions;
};
PLOM_DESCRIBE(GltfPrimitive, Attributes, Targets, Indices, Material, Mode, Extensions)

struct GltfMesh {
  std::string Name;
  std::vector<GltfPrimitive> Primitives;
  std::vector<float> Weights;  // default weights of the morph targets; a node may have other weights
};
PLOM_DESCRIBE(GltfMesh, Name, Primitives, Weights)

// The skeleton of a mesh. Its joints (bones) are nodes, which are given by their indices.
struct GltfSkin {
  GltfIndex InverseBindMatrices;
  std::vector<std::uint32_t> Joints;
};
PLOM_DESCRIBE(GltfSkin, InverseBindMatrices, Joints)

// Draws several copies of a node's mesh. The attributes are the positions, rotations and scales of the copies.
struct GltfInstances {
  GltfAttributes Attributes;
};
PLOM_DESCRIBE(GltfInstances, Attributes)
struct GltfNodeExtensions {
  std::optional<GltfInstances> Instances;
};
PLOM_DESCRIBE(GltfNodeExtensions, (Instances, "EXT_mesh_gpu_instancing"))

struct GltfNode {
  std::string Name;
  GltfIndex Mesh, Skin;
  std::vector<std::uint32_t> Children;
  std::vector<double> Matrix, Translation, Rotation, Scale;
  std::vector<float> Weights;
  GltfNodeExtensions Extensions;
};
PLOM_DESCRIBE(GltfNode, Name, Mesh, Skin, Children, Matrix, Translation, Rotation, Scale, Weights, Extensions)

struct GltfScene {
  std::vector<std::uint32_t> Nodes;
};
PLOM_DESCRIBE(GltfScene, Nodes)

// A transformation of texture coordinates: they are scaled, rotated, then moved.
struct GltfTextureTransform {
  std::vector<float> Offset, Scale;
  float Rotation = 0;
  GltfIndex TexCoord;
};
PLOM_DESCRIBE(GltfTextureTransform, Offset, Scale, Rotation, TexCoord)

struct GltfTextureExtensions {
  std::optional<GltfTextureTransform> Transform;
};
PLOM_DESCRIBE(GltfTextureExtensions, (Transform, "KHR_texture_transform"))

struct GltfTextureReference {
  std::uint32_t Index = 0, TexCoord = 0;
  float Scale = 1;  // height of the bumps, only for normal maps
  GltfTextureExtensions Extensions;
};
PLOM_DESCRIBE(GltfTextureReference, Index, TexCoord, Scale, Extensions)

// A material can have a metallic definition, a specular definition, or both. Both definitions have these members, under
// different names.
struct GltfSurface {
  std::vector<float> Colour;
  std::optional<GltfTextureReference> ColourTexture;
};
struct GltfMetallicSurface : GltfSurface {
  float MetallicFactor = 1, RoughnessFactor = 1;
  std::optional<GltfTextureReference> MetallicRoughnessTexture;
};
PLOM_DESCRIBE(GltfMetallicSurface, (Colour, "baseColorFactor"), (ColourTexture, "baseColorTexture"), MetallicFactor,
              RoughnessFactor, MetallicRoughnessTexture)
struct GltfSpecularSurface : GltfSurface {
  float GlossinessFactor = 1;
  std::optional<GltfTextureReference> SpecularGlossinessTexture;
};
PLOM_DESCRIBE(GltfSpecularSurface, (Colour, "diffuseFactor"), (ColourTexture, "diffuseTexture"), GlossinessFactor,
              SpecularGlossinessTexture)

struct GltfMaterialExtensions {
  std::optional<GltfSpecularSurface> Specular;
  std::optional<JsonNode> Unlit;
};
PLOM_DESCRIBE(GltfMaterialExtensions, (Specular, "KHR_materials_pbrSpecularGlossiness"), (Unlit, "KHR_materials_unlit"))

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

struct GltfSampler {
  std::uint32_t WrapS = 0, WrapT = 0;
};
PLOM_DESCRIBE(GltfSampler, WrapS, WrapT)

struct GltfTexture {
  GltfIndex Source, Sampler;
};
PLOM_DESCRIBE(GltfTexture, Source, Sampler)

struct GltfImage {
  GltfIndex BufferView;
};
PLOM_DESCRIBE(GltfImage, BufferView)

struct GltfDescription {
  std::uint32_t Scene = 0;
  std::vector<GltfScene> Scenes;
  std::vector<GltfNode> Nodes;
  std::vector<GltfMesh> Meshes;
  std::vector<GltfSkin> Skins;
  std::vector<GltfMaterial> Materials;
  std::vector<GltfTexture> Textures;
  std::vector<GltfSampler> Samplers;
  std::vector<GltfImage> Images;
  std::vector<GltfAccessor> Accessors;
  std::vector<GltfBufferView> BufferViews;
  std::vector<GltfBuffer> Buffers;
};
PLOM_DESCRIBE(GltfDescription, Scene, Scenes, Nodes, Meshes, Skins, Materials, Textures, Samplers, Images, Accessors,
              BufferViews, Buffers)

// Returns the entry with this index. Throws std::runtime_error if it does not exist.
template <class T>
const T& EntryAt(const std::vector<T>& list, std::uint32_t index) {
  if (index >= list.size()) throw std::runtime_error("The model refers to something that it does not have.");
  return list[index];
}

// Returns 0, 1, 2 … count - 1.
std::vector<std::uint32_t> SequentialIndices(std::size_t count);

class GlbFile {
 public:
  explicit GlbFile(BytesPtr bytes);

  GltfDescription Description;
  // The maximum number of vertices that a file of this size may have.
  std::size_t MaxVertices() const;

  std::string_view BytesOfBufferView(std::uint32_t bufferView) const;
  std::uint32_t EntryCountOf(std::uint32_t accessor) const { return EntryAt(Description.Accessors, accessor).Count; }
  // False if the accessor refers to no data: the data is compressed with the mesh, or stored in an unsupported way.
  bool HasAccessorData(std::uint32_t accessor) const;
  std::vector<std::uint32_t> ReadIndices(std::uint32_t accessor) const;
  // Reads the entries with these indices, which must be in ascending order. If an entry has fewer than four numbers,
  // the missing ones are taken from `defaults`.
  std::vector<Vector4> ReadVectors(std::uint32_t accessor, const std::vector<std::uint32_t>& indices,
                                   const Vector4& defaults) const;
  std::vector<Matrix4> ReadMatrices(std::uint32_t accessor, std::size_t count) const;
  // Converts decompressed values as the accessor defines: divides normalised integers by their maximum, and replaces
  // components that the accessor does not have by those of `defaults`.
  void ConvertDecompressedValues(std::uint32_t accessor, std::vector<Vector4>& values, const Vector4& defaults) const;

 private:
  // Entries of an accessor in memory. Stride is the distance from one entry to the next, in bytes.
  struct AccessorEntries {
    const char* Start;
    std::size_t Stride;
    const char* operator[](std::size_t index) const { return Start + index * Stride; }
  };
  AccessorEntries FindAccessorEntries(std::uint32_t bufferView, std::uint32_t offset, std::uint32_t count,
                                      std::size_t entrySize) const;
  std::vector<std::uint32_t> ReadSparseIndices(const GltfAccessor& accessor) const;
  // Reads the entries with these indices. The numbers of entry indices[i] are written to the address destinationOf(i).
  template <class DestinationOf>
  void ReadAccessorEntries(const GltfAccessor& accessor, const std::vector<std::uint32_t>& indices,
                           std::size_t maxComponentCount, DestinationOf destinationOf) const;

  const BytesPtr _bytes;
  std::string_view _binaryChunk;
  mutable std::map<std::uint32_t, std::string> _decompressedViews;  // by index of the buffer view
  mutable std::uint64_t _decompressedByteCount = 0;
};

}  // namespace plom
