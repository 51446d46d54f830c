#include <numeric>

#include "EngineLog.h"
#include "GlbFile.h"
#include "MeshConverters.h"

namespace plom {
namespace {

constexpr int DEEPEST_NESTING = 100;
constexpr float LARGEST_SCALE = 1e6f;  // of all that a part stands in, together

float ToGamma(float linear) {
  return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}
Colour ToGamma(const Vector4& linear) {
  const Vector4 kept = glm::clamp(linear, 0.0f, 1.0f);
  return {ToGamma(kept.r), ToGamma(kept.g), ToGamma(kept.b), kept.a};
}

// The file's x goes to the left when seen along its z.
Vector3 Mirrored(const Vector3& place) { return {-place.x, place.y, place.z}; }

template <int SIZE>
glm::vec<SIZE, float> VectorOf(const std::vector<float>& numbers, const glm::vec<SIZE, float>& otherwise) {
  if (numbers.size() != SIZE) return otherwise;
  glm::vec<SIZE, float> vector;
  std::ranges::copy(numbers, &vector[0]);
  return vector;
}

class GlbReader {
 public:
  explicit GlbReader(BytesPtr bytes)
      : _file(std::move(bytes)), _description(_file.Description), _budget(_file.Size()) {}

  ConvertedChunk Read() {
    struct Step {
      std::uint32_t Node;
      int Parent, Depth;
      float Scale;
    };
    std::vector<Step> steps;
    for (const std::uint32_t root : Roots()) steps.push_back({root, -1, 0, 1});
    std::vector<bool> isRead(_description.Nodes.size());
    ConvertedChunk chunk;
    while (!steps.empty()) {
      const auto [index, parent, depth, scale] = steps.back();
      steps.pop_back();
      const GltfNode& node = EntryOf(_description.Nodes, index);
      if (isRead[index]) throw std::runtime_error("A part of the model stands in two places.");
      if (depth > DEEPEST_NESTING) throw std::runtime_error("The model's parts are nested too deeply.");
      isRead[index] = true;
      const int place = static_cast<int>(chunk.size());
      const ConvertedMesh& part = chunk.emplace_back(ReadNode(node, index, parent));
      const float ownScale = scale * glm::length(part.Scale);
      if (!(ownScale + scale * glm::length(part.Position) < LARGEST_SCALE))
        throw std::runtime_error("A part of the model stands nowhere near it.");
      for (const std::uint32_t child : node.Children) steps.push_back({child, place, depth + 1, ownScale});
    }
    return chunk;
  }

 private:
  struct ReadMesh {
    MeshPtr Shape;
    std::vector<MeshLook> Looks;
  };

  std::vector<std::uint32_t> Roots() const {
    if (!_description.Scenes.empty()) return EntryOf(_description.Scenes, _description.Scene).Nodes;
    std::vector<bool> isChild(_description.Nodes.size());
    for (const GltfNode& node : _description.Nodes)
      for (const std::uint32_t child : node.Children)
        if (child < isChild.size()) isChild[child] = true;
    std::vector<std::uint32_t> roots;
    for (std::uint32_t i = 0; i < isChild.size(); ++i)
      if (!isChild[i]) roots.push_back(i);
    return roots;
  }

  ConvertedMesh ReadNode(const GltfNode& node, std::uint32_t index, int parent) {
    ConvertedMesh part{.ElementId = node.Name, .Parent = parent};
    if (node.Mesh) {
      const ReadMesh& mesh = MeshOf(*node.Mesh);
      part.Shape = mesh.Shape;
      part.Looks = mesh.Looks;
      if (part.ElementId.empty()) part.ElementId = _description.Meshes[*node.Mesh].Name;
    }
    if (part.ElementId.empty()) part.ElementId = std::to_string(index);
    Place(node, part);
    return part;
  }

  static void Place(const GltfNode& node, ConvertedMesh& part) {
    Vector3 position = VectorOf<3>(node.Translation, Vector3(0)), scale = VectorOf<3>(node.Scale, Vector3(1));
    const Vector4 turn = VectorOf<4>(node.Rotation, Vector4(0, 0, 0, 1));
    Quaternion rotation(turn.w, turn.x, turn.y, turn.z);
    if (node.Matrix.size() == 16) {
      Matrix4 matrix;
      std::ranges::copy(node.Matrix, &matrix[0][0]);
      position = matrix[3];
      scale = {glm::length(matrix[0]), glm::length(matrix[1]), glm::length(matrix[2])};
      glm::mat3 axes(matrix);
      if (glm::determinant(axes) < 0) scale.x = -scale.x;
      for (int i = 0; i < 3; ++i) axes[i] /= scale[i] == 0 ? 1 : scale[i];
      rotation = glm::quat_cast(axes);
    }
    const float length = glm::length(rotation);
    if (!std::isfinite(length) || length == 0) throw std::runtime_error("A part of the model has no direction.");
    rotation /= length;
    part.Position = Mirrored(position);
    part.Rotation = Quaternion(rotation.w, rotation.x, -rotation.y, -rotation.z);
    part.Scale = scale;
  }

  // Nodes may share a mesh.
  const ReadMesh& MeshOf(std::uint32_t index) {
    const GltfMesh& mesh = EntryOf(_description.Meshes, index);
    const auto [known, isNew] = _meshes.try_emplace(index);
    if (!isNew) return known->second;
    MeshData data;
    data.Submeshes.clear();
    for (const GltfPrimitive& primitive : mesh.Primitives) {
      AddPrimitive(primitive, data);
      known->second.Looks.push_back(primitive.Material ? LookOf(*primitive.Material) : MeshLook());
    }
    if (!data.Colours.empty()) data.Colours.resize(data.Positions.size(), WHITE);
    if (!data.Positions.empty()) known->second.Shape = FinishMesh(std::move(data));
    return known->second;
  }

  void AddPrimitive(const GltfPrimitive& primitive, MeshData& mesh) {
    const auto& attributes = primitive.Attributes;
    if (!attributes.Position) throw std::runtime_error("A mesh of the model has no vertices.");
    MeshData part;
    part.Submeshes.front() = TrianglesOf(primitive, *attributes.Position);
    std::vector<std::uint32_t>& indices = part.Indices();
    if (indices.empty()) {
      mesh.Submeshes.emplace_back();
      return;
    }

    // Several primitives may share one long list of vertices, of which each uses a part.
    const auto [lowest, highest] = std::ranges::minmax(indices);
    const std::size_t first = lowest, count = std::size_t{highest} - lowest + 1;
    _budget.Spend(count);
    for (std::uint32_t& index : indices) index -= lowest;
    for (const Vector4& place : _file.ReadVectors(*attributes.Position, first, count, Vector4(0)))
      part.Positions.push_back(Mirrored(place));
    if (attributes.Normal)
      for (const Vector4& normal : _file.ReadVectors(*attributes.Normal, first, count, Vector4(0)))
        part.Normals.push_back(Mirrored(normal));
    else
      part.RecalculateNormals();
    part.Uv0.resize(count, Vector4(0));
    if (attributes.TextureCoordinate) {
      part.Uv0 = _file.ReadVectors(*attributes.TextureCoordinate, first, count, Vector4(0));
      for (Vector4& place : part.Uv0) place.y = 1 - place.y;
    }
    if (attributes.Colour)
      for (const Vector4& colour : _file.ReadVectors(*attributes.Colour, first, count, Vector4(1)))
        part.Colours.push_back(ToGamma(colour));
    Append(std::move(part), mesh);
  }

  static void Append(MeshData part, MeshData& mesh) {
    const std::size_t before = mesh.Positions.size();
    if (!part.Colours.empty()) mesh.Colours.resize(before, WHITE);
    for (std::uint32_t& index : part.Indices()) index += static_cast<std::uint32_t>(before);
    const auto append = [](const auto& from, auto& to) { to.insert(to.end(), from.begin(), from.end()); };
    append(part.Positions, mesh.Positions);
    append(part.Normals, mesh.Normals);
    append(part.Uv0, mesh.Uv0);
    append(part.Colours, mesh.Colours);
    mesh.Submeshes.push_back(std::move(part.Submeshes.front()));
  }

  // Clockwise, while the file has them against the clock. Lines and points are left out.
  Submesh TrianglesOf(const GltfPrimitive& primitive, std::uint32_t positions) {
    enum Mode { Triangles = 4, Strip, Fan };
    std::vector<std::uint32_t> corners;
    if (primitive.Indices) {
      _budget.Spend(_file.CountOf(*primitive.Indices));
      corners = _file.ReadIndices(*primitive.Indices);
    } else {
      _budget.Spend(_file.CountOf(positions));
      corners.resize(_file.CountOf(positions));
      std::iota(corners.begin(), corners.end(), 0u);
    }
    Submesh submesh;
    const auto add = [&](std::size_t a, std::size_t b, std::size_t c) {
      for (const std::size_t corner : {a, c, b}) submesh.Indices.push_back(corners[corner]);
    };
    const std::size_t count = corners.size();
    if (primitive.Mode == Triangles)
      for (std::size_t i = 0; i + 2 < count; i += 3) add(i, i + 1, i + 2);
    if (primitive.Mode == Strip)
      for (std::size_t i = 0; i + 2 < count; ++i) i % 2 == 0 ? add(i, i + 1, i + 2) : add(i + 1, i, i + 2);
    if (primitive.Mode == Fan)
      for (std::size_t i = 1; i + 1 < count; ++i) add(0, i, i + 1);
    return submesh;
  }

  MeshLook LookOf(std::uint32_t index) {
    const GltfMaterial& material = EntryOf(_description.Materials, index);
    const GltfSurface* surface = nullptr;
    if (material.Extensions.Specular) surface = &*material.Extensions.Specular;
    if (material.PbrMetallicRoughness) surface = &*material.PbrMetallicRoughness;
    if (!surface) return {};
    MeshLook look{ToGamma(VectorOf<4>(surface->Colour, Vector4(1)))};
    if (surface->Picture)
      if (const GltfIndex image = EntryOf(_description.Textures, surface->Picture->Index).Source)
        look.Picture = PictureOf(*image);
    return look;
  }

  // Without a picture that cannot be had, the model stands all the same.
  TexturePtr PictureOf(std::uint32_t index) {
    const auto [known, isNew] = _pictures.try_emplace(index);
    if (isNew) try {
        const GltfIndex view = EntryOf(_description.Images, index).BufferView;
        if (!view) throw std::runtime_error("A picture of the model lies in another file.");
        known->second =
            Texture::Decode(std::string(_file.BytesOf(*view)), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
      } catch (...) {
        WriteException(std::current_exception());
      }
    return known->second;
  }

  const GlbFile _file;
  const GltfDescription& _description;
  VertexBudget _budget;
  std::map<std::uint32_t, ReadMesh> _meshes;
  std::map<std::uint32_t, TexturePtr> _pictures;
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::Plan(const BimNodeViewModel&,
                                                                  const NodeResources& resources) const {
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
