// Turns the bytes of nodes into meshes on the pool's threads, and hands them out in the order in which they came.
#pragma once

#include <deque>
#include <stop_token>

#include "BimApiClient.h"
#include "Mesh.h"
#include "Texture.h"

namespace plom {

// What a picture tells of a surface: its colour, or how it takes the light.
enum class TextureMapType { Main, Metal, Gloss, Bump, Occlusion, Emissive };
inline constexpr std::size_t TEXTURE_MAP_COUNT = 6;

// A picture, and how it lies: texture places are scaled, turned, then moved.
struct TextureMap {
  TexturePtr Picture;
  std::array<float, 4> Fit{1, 1, 0, 0};  // scale, offset
  float Turn = 0;                        // radians against the clock
};

// How a surface takes the light.
struct MaterialParameters {
  float Metallic = 0, Roughness = 1, Glossiness = 0, BumpScale = 1;
  float Cutoff = 0;  // what is less opaque is cut out; 0: nothing
  std::array<float, 3> Emissive{};
  bool IsDoubleSided = false;

  auto operator<=>(const MaterialParameters&) const = default;
};

// How one submesh looks, besides what the scene wants of all models.
struct MaterialDescription {
  Colour Tint = WHITE;
  MaterialParameters Finish = {};
  bool IsTransparent = false;  // drawn after all that is opaque: see SplitTransparentTriangles
  std::array<TextureMap, TEXTURE_MAP_COUNT> Maps = {};

  TextureMap& Map(TextureMapType use) { return Maps[static_cast<std::size_t>(use)]; }
  const TextureMap& Map(TextureMapType use) const { return Maps[static_cast<std::size_t>(use)]; }
  static MaterialDescription Showing(TexturePtr picture) {
    MaterialDescription look;
    look.Map(TextureMapType::Main).Picture = std::move(picture);
    return look;
  }
};

// What gets a scene object of its own.
struct ConvertedMesh {
  std::string ElementId;
  MeshPtr Shape;                                      // x east, y up, z north of the node; none: it only holds others
  std::vector<MaterialDescription> SubmeshMaterials;  // one for each submesh; none: plain
  int Parent = -1;                                    // an earlier one of the same chunk, or none
  Vector3 Position{0};
  Quaternion Rotation{1, 0, 0, 0};
  Vector3 Scale{1};
  bool IsIncomplete = false;  // the file has more, which cannot be read
};
// What is converted at one go.
using ConvertedChunk = std::vector<ConvertedMesh>;

struct NodeResources {
  BytesPtr Mesh;
  BytesPtr Texture;  // an encoded image; may be none
};

class BaseBinConverter {
 public:
  using Conversion = std::function<ConvertedChunk()>;

  virtual ~BaseBinConverter() = default;

  // One conversion for each chunk, to be run once on any thread. Both steps throw std::runtime_error when the bytes are
  // not what they should be.
  virtual std::vector<Conversion> Plan(const BimNodeViewModel& node, const NodeResources& resources) const = 0;

  // The number of chunks that will come, unless the node is stopped. Main thread, as the next.
  int QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop);

  struct Result {
    BimNodePtr Node;
    std::stop_token Stop;
    std::shared_ptr<Job<ConvertedChunk>> Conversion;  // has ended
    bool IsLast = false;                              // of the node
  };
  // The next chunk if it is ready.
  std::optional<Result> TryGetResult();
  // Those behind it that are ready, too.
  std::vector<const ConvertedChunk*> Upcoming() const;

 private:
  std::deque<Result> _conversionQueue;
};

// What converters of all formats begin and end with.

// A whole node costs no more vertices than it has bytes, however often it tells to use them.
class VertexBudget {
 public:
  explicit VertexBudget(std::size_t bytes) : _left(bytes) {}
  void Spend(std::uint64_t vertices);
  std::uint64_t Left() const { return _left; }

 private:
  std::uint64_t _left;
};

// Gives triangles with a corner that lets light through a submesh and a look of their own, so that whatever stands
// behind them is drawn before them. No looks stand for a plain one.
void SplitTransparentTriangles(MeshData& data, std::vector<MaterialDescription>& looks);

// A corner that lies nowhere near the model costs its triangles, and not the whole. False when nothing is left.
bool RemoveOutliers(MeshData& data);

// Checks the places of the vertices and marks the edges of the triangles. Normals and texture places may be missing.
MeshPtr FinishMesh(MeshData data);

// A value at a place that has been checked.
template <class T>
T ReadAt(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof(T));
  return value;
}

}  // namespace plom
