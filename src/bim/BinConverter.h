// Converts the files of nodes to meshes in the thread pool, and returns the results in the order of the files.
#pragma once

#include <deque>
#include <stop_token>

#include "BimApiClient.h"
#include "Mesh.h"
#include "Texture.h"

namespace plom {

// The property of a surface that a texture defines: its colour, or how it reflects light.
enum class TextureMapType { Main, Metal, Gloss, Bump, Occlusion, Emissive };
inline constexpr std::size_t TEXTURE_MAP_COUNT = 6;

// A texture, and the transformation of its coordinates: they are scaled, rotated, then moved.
struct TextureMap {
  TexturePtr Texture;
  std::array<float, 4> ScaleAndOffset{1, 1, 0, 0};  // scale x, scale y, offset x, offset y
  float Rotation = 0;                               // radians, counter-clockwise
};

// How a surface reflects light.
struct MaterialParameters {
  float Metallic = 0, Roughness = 1, Glossiness = 0, BumpScale = 1;
  float AlphaCutoff = 0;  // parts with less alpha are not drawn; 0: all parts are drawn
  std::array<float, 3> EmissiveColour{};
  bool IsDoubleSided = false;

  auto operator<=>(const MaterialParameters&) const = default;
};

// The appearance of a submesh. BimModelsMaterialsManager adds the settings that all models share.
struct MaterialDescription {
  Colour Tint = WHITE;
  MaterialParameters Parameters = {};
  bool IsTransparent = false;  // drawn after all opaque surfaces: see SplitTransparentTriangles
  std::array<TextureMap, TEXTURE_MAP_COUNT> TextureMaps = {};

  TextureMap& Map(TextureMapType type) { return TextureMaps[static_cast<std::size_t>(type)]; }
  const TextureMap& Map(TextureMapType type) const { return TextureMaps[static_cast<std::size_t>(type)]; }
  static MaterialDescription CreateWithTexture(TexturePtr texture) {
    MaterialDescription description;
    description.Map(TextureMapType::Main).Texture = std::move(texture);
    return description;
  }
};

// A mesh from a file, and its place relative to its parent. MeshBuilder creates a scene object from it.
struct ConvertedMesh {
  std::string ElementId;
  MeshPtr Shape;                                      // x east, y up, z north; null if there is nothing to draw
  std::vector<MaterialDescription> SubmeshMaterials;  // one for each submesh; empty: plain surfaces
  int Parent = -1;                                    // index of an earlier mesh in the chunk; -1: none
  Vector3 Position{0};
  Quaternion Rotation{1, 0, 0, 0};
  Vector3 Scale{1};
  bool IsIncomplete = false;  // some parts of the file could not be read
};
// A part of a node: the meshes that one job converts.
using ConvertedChunk = std::vector<ConvertedMesh>;

struct NodeResources {
  BytesPtr Mesh;
  BytesPtr Texture;  // an encoded image; may be null
};

class BaseBinConverter {
 public:
  using Conversion = std::function<ConvertedChunk()>;

  virtual ~BaseBinConverter() = default;

  // Returns one function for each chunk of the node, which converts the chunk. Call each function once, on any thread.
  // CreateConversions() and the returned functions throw std::runtime_error if the file is invalid.
  virtual std::vector<Conversion> CreateConversions(const BimNodeViewModel& node,
                                                    const NodeResources& resources) const = 0;

  // Starts to convert a node on other threads. Returns the number of chunks that TryGetResult() will return, unless the
  // node is stopped. Call this function, TryGetResult() and PeekReadyChunks() only on the main thread.
  int QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop);

  struct QueuedChunk {
    BimNodePtr Node;
    std::stop_token Stop;
    std::shared_ptr<Job<ConvertedChunk>> ConversionJob;  // has finished when TryGetResult() returns the chunk
    bool IsLastChunk = false;
  };
  // Removes the next chunk from the queue and returns it. Returns std::nullopt if there is no chunk, or if its
  // conversion has not finished.
  std::optional<QueuedChunk> TryGetResult();
  // Returns the finished chunks at the front of the queue, up to 64, without removing them.
  std::vector<const ConvertedChunk*> PeekReadyChunks() const;

 private:
  std::deque<QueuedChunk> _conversionQueue;
};

// ---- functions for the converters of all formats ----

// Limits the number of vertices in a node, because a small file could use the same vertices again and again until the
// memory is full. SpendVertices() throws std::runtime_error if too few vertices are left.
class VertexBudget {
 public:
  explicit VertexBudget(std::size_t maxVertices) : _remainingVertices(maxVertices) {}
  void SpendVertices(std::uint64_t vertexCount);
  std::uint64_t RemainingVertices() const { return _remainingVertices; }

 private:
  std::uint64_t _remainingVertices;
};

// Moves triangles with a transparent vertex to submeshes of their own, which are drawn after the opaque ones.
// Otherwise, transparent triangles would hide objects behind them. If `descriptions` is empty, all surfaces are plain.
void SplitTransparentTriangles(MeshData& meshData, std::vector<MaterialDescription>& descriptions);

// Removes each triangle and line with a vertex that is invalid or more than 1,000 km from the origin. Returns false if
// this removes all triangles and lines.
bool RemoveInvalidPrimitives(MeshData& meshData);

// Creates a mesh. Checks its vertices, adds missing normals and texture coordinates, and marks the edges of the
// triangles for the wireframe. Throws std::runtime_error if the data is invalid.
MeshPtr CreateCheckedMesh(MeshData meshData);

// Reads a value of type T from this address. The caller must have checked that the complete value is inside the data.
template <class T>
T ReadValueAt(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof(T));
  return value;
}

}  // namespace plom
