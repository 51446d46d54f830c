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
  TexturePtr Picture;
  std::array<float, 4> ScaleAndOffset{1, 1, 0, 0};  // scale, offset
  float Rotation = 0;                               // radians, counter-clockwise
};

// How a surface reflects light.
struct MaterialParameters {
  float Metallic = 0, Roughness = 1, Glossiness = 0, BumpScale = 1;
  float Cutoff = 0;  // parts with less alpha are not drawn; 0: all parts are drawn
  std::array<float, 3> Emissive{};
  bool IsDoubleSided = false;

  auto operator<=>(const MaterialParameters&) const = default;
};

// The appearance of a submesh. BimModelsMaterialsManager adds the settings that all models share.
struct MaterialDescription {
  Colour Tint = WHITE;
  MaterialParameters Parameters = {};
  bool IsTransparent = false;  // drawn after all opaque surfaces: see SplitTransparentTriangles
  std::array<TextureMap, TEXTURE_MAP_COUNT> Maps = {};

  TextureMap& Map(TextureMapType type) { return Maps[static_cast<std::size_t>(type)]; }
  const TextureMap& Map(TextureMapType type) const { return Maps[static_cast<std::size_t>(type)]; }
  static MaterialDescription WithTexture(TexturePtr picture) {
    MaterialDescription description;
    description.Map(TextureMapType::Main).Picture = std::move(picture);
    return description;
  }
};

// A mesh from a file, and its place relative to its parent. MeshBuilder creates a scene object from it.
struct ConvertedMesh {
  std::string ElementId;
  MeshPtr Shape;                                      // x east, y up, z north; null: only the parent of other meshes
  std::vector<MaterialDescription> SubmeshMaterials;  // one for each submesh; empty: plain surfaces
  int Parent = -1;                                    // index of an earlier mesh in the chunk; -1: none
  Vector3 Position{0};
  Quaternion Rotation{1, 0, 0, 0};
  Vector3 Scale{1};
  bool IsIncomplete = false;  // parts of the file are missing here, as they cannot be read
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

  // Returns a function for each chunk, which converts it. Each must be called once, on any thread. All of them, and
  // this function itself, throw std::runtime_error if the file is invalid.
  virtual std::vector<Conversion> CreateConversions(const BimNodeViewModel& node,
                                                    const NodeResources& resources) const = 0;

  // Converts a node on other threads. Returns the number of chunks that TryGetResult() will return, unless the node is
  // stopped. This function and the next two are only for the main thread.
  int QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop);

  struct Result {
    BimNodePtr Node;
    std::stop_token Stop;
    std::shared_ptr<Job<ConvertedChunk>> Conversion;  // finished when TryGetResult() returns it
    bool IsLast = false;                              // the last chunk of the node
  };
  // Removes the next chunk from the queue and returns it, or std::nullopt if its conversion has not finished.
  std::optional<Result> TryGetResult();
  // Returns the finished chunks at the front of the queue, up to 64, without removing them.
  std::vector<const ConvertedChunk*> NextReadyChunks() const;

 private:
  std::deque<Result> _conversionQueue;
};

// ---- functions for the converters of all formats ----

// Limits the number of vertices in a node. Otherwise, a small file could use the same vertices again and again until
// the memory is full.
class VertexBudget {
 public:
  explicit VertexBudget(std::size_t maxVertices) : _remainingVertices(maxVertices) {}
  void Spend(std::uint64_t vertices);
  std::uint64_t Remaining() const { return _remainingVertices; }

 private:
  std::uint64_t _remainingVertices;
};

// Moves triangles with a transparent vertex to submeshes of their own, which are drawn after the opaque ones. Otherwise
// they would hide objects behind them. An empty list of descriptions means plain surfaces.
void SplitTransparentTriangles(MeshData& data, std::vector<MaterialDescription>& descriptions);

// Removes each triangle and line with a vertex that is invalid or more than 1,000 km away. Returns false if no others
// are left.
bool RemoveOutliers(MeshData& data);

// Creates a mesh. Checks its vertices, adds missing normals and texture coordinates, and marks the edges of the
// triangles for the wireframe. Throws std::runtime_error if the data is invalid.
MeshPtr FinishMesh(MeshData data);

// Reads a value. The caller must have checked that it is inside the data.
template <class T>
T ReadAt(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof(T));
  return value;
}

}  // namespace plom
