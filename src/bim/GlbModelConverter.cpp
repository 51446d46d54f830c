#include <numeric>

#include "EngineLog.h"
#include "GlbSurfaces.h"
#include "GlbUnpacking.h"
#include "MeshConverters.h"

namespace plom {
namespace {

constexpr int DEEPEST_NESTING = 100;
constexpr double FARTHEST_PLACE = 1e8;     // metres from the model's origin; also the largest scale
constexpr double EXACT_PLACE = 1000;       // metres up to which single precision tells a tenth of a millimetre
constexpr std::uint32_t OBJECT_COST = 12;  // vertices
constexpr const char* UNKNOWN_STORAGE = "Some parts of the model are stored in an unknown way.";

// The file's x goes to the left when seen along its z.
Vector3 Mirrored(const glm::dvec3& place) { return {-place.x, place.y, place.z}; }

template <int SIZE>
glm::vec<SIZE, double> VectorOf(const std::vector<double>& numbers, const glm::vec<SIZE, double>& otherwise) {
  if (numbers.size() != SIZE) return otherwise;
  glm::vec<SIZE, double> vector;
  std::ranges::copy(numbers, &vector[0]);
  return vector;
}

// Of a part in the one that holds it, as the file tells.
struct Place {
  glm::dvec3 Position{0};
  glm::dquat Rotation{1, 0, 0, 0};
  glm::dvec3 Scale{1};

  glm::dmat4 Matrix() const {
    glm::dmat4 matrix(glm::mat3_cast(Rotation));
    for (int i = 0; i < 3; ++i) matrix[i] *= Scale[i];
    matrix[3] = glm::dvec4(Position, 1);
    return matrix;
  }
};

Place PlaceOf(const GltfNode& node) {
  Place place;
  place.Position = VectorOf<3>(node.Translation, glm::dvec3(0));
  place.Scale = VectorOf<3>(node.Scale, glm::dvec3(1));
  const glm::dvec4 turn = VectorOf<4>(node.Rotation, {0, 0, 0, 1});
  place.Rotation = glm::dquat(turn.w, turn.x, turn.y, turn.z);
  if (node.Matrix.size() == 16) {
    glm::dmat4 matrix;
    std::ranges::copy(node.Matrix, &matrix[0][0]);
    place.Position = matrix[3];
    place.Scale = {glm::length(matrix[0]), glm::length(matrix[1]), glm::length(matrix[2])};
    glm::dmat3 axes(matrix);
    if (glm::determinant(axes) < 0) place.Scale.x = -place.Scale.x;
    for (int i = 0; i < 3; ++i) axes[i] /= place.Scale[i] == 0 ? 1 : place.Scale[i];
    place.Rotation = glm::quat_cast(axes);
  }
  const double length = glm::length(place.Rotation);
  if (!std::isfinite(length) || length == 0) throw std::runtime_error("A part of the model has no direction.");
  place.Rotation /= length;
  return place;
}

class GlbReader {
 public:
  explicit GlbReader(BytesPtr bytes)
      : _file(std::move(bytes)),
        _description(_file.Description),
        _surfaces(_file),
        _budget(_file.MostVertices()),
        _toModel(_description.Nodes.size(), glm::dmat4(1)) {}

  ConvertedChunk Read() {
    struct Step {
      std::uint32_t Node;
      Holder Parent;
    };
    std::vector<Step> steps;
    for (const std::uint32_t root : Roots()) steps.push_back({root, {}});
    std::vector<bool> isRead(_description.Nodes.size());
    while (!steps.empty()) {
      const auto [index, parent] = steps.back();
      steps.pop_back();
      const GltfNode& node = EntryOf(_description.Nodes, index);
      if (isRead[index]) throw std::runtime_error("A part of the model stands in two places.");
      if (parent.Depth > DEEPEST_NESTING) throw std::runtime_error("The model's parts are nested too deeply.");
      isRead[index] = true;
      const Holder holder = ReadNode(node, index, parent);
      for (const std::uint32_t child : node.Children) steps.push_back({child, holder});
    }
    for (const auto& [part, node] : _onBones) SetShape(_chunk[part], MeshOnBones(*node));
    if (!_missing.empty() && std::ranges::none_of(_chunk, [](const auto& part) { return part.Shape != nullptr; }))
      throw std::runtime_error(_missing);
    if (!_missing.empty()) {
      WriteLog(LogKind::Error, _missing);
      _chunk.front().IsIncomplete = true;
    }
    return std::move(_chunk);
  }

 private:
  // What other parts stand in. So that single precision serves, the origin of a part far away is moved to the model's.
  struct Holder {
    int Part = -1;
    int Depth = 0;
    glm::dmat4 ToModel{1};
    glm::dvec3 Origin{0};  // where it has been moved to, in its own measures
  };
  struct ReadMesh {
    MeshPtr Shape;
    std::vector<MeshLook> Looks;
  };
  // Where the corners of a mesh go: to their places in the part, or with the bones that hold them.
  struct Setting {
    glm::dvec3 Origin{0};
    std::vector<glm::dmat4> Bones = {};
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

  // ---- parts ----

  Holder ReadNode(const GltfNode& node, std::uint32_t index, const Holder& parent) {
    std::string name = node.Name;
    if (name.empty() && node.Mesh) name = EntryOf(_description.Meshes, *node.Mesh).Name;
    if (name.empty()) name = std::to_string(index);
    const Holder holder = AddPart(name, PlaceOf(node), parent);
    _toModel[index] = holder.ToModel;
    if (!node.Mesh) return holder;
    if (node.Skin) {  // which tells where it stands, whatever holds the node
      _onBones.emplace_back(_chunk.size(), &node);
      AddPart(name, {}, {});
    } else if (node.Extensions.Instances) {
      for (const Place& place : PlacesOf(*node.Extensions.Instances)) {
        const Holder copy = AddPart(name, place, holder);
        SetShape(_chunk.back(), MeshOf(*node.Mesh, copy.Origin));
      }
    } else {
      SetShape(_chunk.back(), MeshOf(*node.Mesh, holder.Origin));
    }
    return holder;
  }

  Holder AddPart(const std::string& name, const Place& place, const Holder& parent) {
    Holder holder{static_cast<int>(_chunk.size()), parent.Depth + 1, parent.ToModel * place.Matrix()};
    holder.Origin = OriginOf(holder.ToModel);
    const glm::dvec3 position = place.Position - parent.Origin + place.Rotation * (place.Scale * holder.Origin);
    double scale = 0;
    for (int i = 0; i < 3; ++i) scale = std::max(scale, glm::length(glm::dvec3(holder.ToModel[i])));
    const glm::dvec3 inModel(holder.ToModel * glm::dvec4(holder.Origin, 1));
    if (!(scale + glm::length(inModel) < FARTHEST_PLACE))
      throw std::runtime_error("A part of the model stands nowhere near it.");

    ConvertedMesh& part = _chunk.emplace_back(ConvertedMesh{.ElementId = name, .Parent = parent.Part});
    part.Position = Mirrored(position);
    const auto& turn = place.Rotation;
    part.Rotation = Quaternion(glm::dquat(turn.w, turn.x, -turn.y, -turn.z));
    part.Scale = place.Scale;
    return holder;
  }

  static glm::dvec3 OriginOf(const glm::dmat4& toModel) {
    const glm::dvec3 place(toModel[3]);
    const glm::dmat3 axes(toModel);
    if (glm::length(place) <= EXACT_PLACE || glm::determinant(axes) == 0) return glm::dvec3(0);
    return -(glm::inverse(axes) * place);
  }

  static void SetShape(ConvertedMesh& part, const ReadMesh& mesh) {
    part.Shape = mesh.Shape;
    part.Looks = mesh.Looks;
  }

  std::vector<Place> PlacesOf(const GltfInstances& instances) {
    std::vector<Place> places;
    const auto read = [&](const char* name, const Vector4& otherwise, auto set) {
      const std::uint32_t* accessor = FindIn(instances.Attributes, name);
      if (!accessor) return;
      if (!_file.HasNumbers(*accessor)) _missing = UNKNOWN_STORAGE;
      const std::uint32_t count = _file.CountOf(*accessor);
      if (places.empty()) {
        _budget.Spend(std::uint64_t{OBJECT_COST} * count);
        places.resize(count);
      }
      const std::vector<Vector4> values = _file.ReadVectors(*accessor, Counted(places.size()), otherwise);
      for (std::size_t i = 0; i < places.size(); ++i) set(places[i], glm::dvec4(values[i]));
    };
    read("TRANSLATION", Vector4(0), [](Place& place, const glm::dvec4& value) { place.Position = value; });
    read("SCALE", Vector4(1), [](Place& place, const glm::dvec4& value) { place.Scale = value; });
    read("ROTATION", {0, 0, 0, 1}, [](Place& place, const glm::dvec4& value) {
      const double length = glm::length(value);
      if (length > 0) place.Rotation = glm::dquat(value.w, value.x, value.y, value.z) / length;
    });
    return places;
  }

  // ---- meshes ----

  static std::vector<std::uint32_t> Counted(std::size_t count) {
    std::vector<std::uint32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0u);
    return numbers;
  }

  // Parts may share a mesh.
  const ReadMesh& MeshOf(std::uint32_t index, const glm::dvec3& origin) {
    const auto [known, isNew] = _meshes.try_emplace({index, origin.x, origin.y, origin.z});
    if (isNew) known->second = Read(EntryOf(_description.Meshes, index), {origin});
    return known->second;
  }

  ReadMesh MeshOnBones(const GltfNode& node) {
    const GltfSkin& skin = EntryOf(_description.Skins, *node.Skin);
    std::vector<Matrix4> toBones(skin.Joints.size(), Matrix4(1));
    if (skin.InverseBindMatrices) toBones = _file.ReadMatrices(*skin.InverseBindMatrices, toBones.size());
    Setting setting;
    for (std::size_t i = 0; i < toBones.size(); ++i)
      setting.Bones.push_back(EntryOf(_toModel, skin.Joints[i]) * glm::dmat4(toBones[i]));
    return Read(EntryOf(_description.Meshes, *node.Mesh), setting);
  }

  ReadMesh Read(const GltfMesh& mesh, const Setting& setting) {
    ReadMesh read;
    MeshData data;
    data.Submeshes.clear();
    for (const GltfPrimitive& primitive : mesh.Primitives) {
      const GlbSurfaces::Surface& surface = _surfaces.Of(primitive.Material);
      MeshData part = Read(primitive, surface, setting);
      if (part.Indices().empty()) continue;
      Append(std::move(part), data);
      read.Looks.push_back(surface.Look);
    }
    if (data.Submeshes.empty()) return {};
    if (!data.Colours.empty()) data.Colours.resize(data.Positions.size(), WHITE);
    SeparateGlass(data, read.Looks);
    read.Shape = FinishMesh(std::move(data));
    return read;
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

  // The vertices that a primitive uses, rising; its indices then count among these. Many primitives may share one long
  // list of vertices.
  static std::vector<std::uint32_t> TakeVertices(std::vector<std::uint32_t>& indices) {
    const auto [lowest, highest] = std::ranges::minmax(indices);
    std::vector<std::uint32_t> used;
    if (highest - lowest < indices.size()) {
      used.resize(highest - lowest + 1);
      std::iota(used.begin(), used.end(), lowest);
      for (std::uint32_t& index : indices) index -= lowest;
      return used;
    }
    used = indices;
    std::ranges::sort(used);
    used.erase(std::unique(used.begin(), used.end()), used.end());
    for (std::uint32_t& index : indices)
      index = static_cast<std::uint32_t>(std::ranges::lower_bound(used, index) - used.begin());
    return used;
  }

  // One submesh, or nothing where nothing of it can be drawn.
  MeshData Read(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface, const Setting& setting) {
    const std::uint32_t* positions = FindIn(primitive.Attributes, "POSITION");
    if (!positions) throw std::runtime_error("A mesh of the model has no vertices.");
    std::optional<UnpackedMesh> unpacked;
    if (!_file.HasNumbers(*positions)) {
      if (!primitive.Extensions.Packed) {
        _missing = UNKNOWN_STORAGE;
        return {};
      }
      const GltfPackedMesh& packed = *primitive.Extensions.Packed;
      unpacked = UnpackMesh(_file.BytesOf(packed.BufferView), packed.Attributes, _budget.Left());
    }

    MeshData part;
    part.Submeshes.front() = SubmeshOf(primitive, *positions, unpacked);
    std::vector<std::uint32_t>& indices = part.Indices();
    if (indices.empty()) return {};
    const std::vector<std::uint32_t> used = TakeVertices(indices);
    _budget.Spend(used.size());
    // Nothing where the vertices have none of that name.
    const auto read = [&](const std::string& name, const Vector4& otherwise) -> std::vector<Vector4> {
      if (unpacked)
        if (const auto* values = FindIn(unpacked->Attributes, name)) return Chosen(*values, used);
      const std::uint32_t* accessor = FindIn(primitive.Attributes, name);
      if (!accessor || !_file.HasNumbers(*accessor)) return {};
      return _file.ReadVectors(*accessor, used, otherwise);
    };

    const std::vector<Vector4> places = read("POSITION", Vector4(0)), normals = read("NORMAL", Vector4(0));
    if (places.empty()) throw std::runtime_error("A mesh of the model has no vertices.");
    std::vector<glm::dmat4> byBones;
    if (!setting.Bones.empty()) byBones = Blend(setting.Bones, read, used.size());
    for (std::size_t i = 0; i < used.size(); ++i) {
      const glm::dvec4 place(Vector3(places[i]), 1);
      part.Positions.push_back(Mirrored(glm::dvec3(byBones.empty() ? place : byBones[i] * place) - setting.Origin));
    }
    if (!LeaveOutFarCorners(part)) {
      _missing = "Some parts of the model lie nowhere near it.";
      return {};
    }
    for (std::size_t i = 0; i < normals.size(); ++i) {
      const glm::dvec3 normal(normals[i]);
      part.Normals.push_back(Mirrored(byBones.empty() ? normal : glm::dmat3(byBones[i]) * normal));
    }
    if (normals.empty()) part.RecalculateNormals();
    part.Uv0 = read("TEXCOORD_" + std::to_string(surface.TextureSet), Vector4(0));
    part.Uv0.resize(used.size(), Vector4(0));
    for (Vector4& place : part.Uv0) place.y = 1 - place.y;
    for (const Vector4& colour : read("COLOR_0", Vector4(1))) {
      part.Colours.push_back(ToGamma(colour));
      if (surface.IsOpaque) part.Colours.back().A = 1;
    }
    return part;
  }

  static std::vector<Vector4> Chosen(const std::vector<Vector4>& values, const std::vector<std::uint32_t>& chosen) {
    std::vector<Vector4> found;
    found.reserve(chosen.size());
    for (const std::uint32_t index : chosen) found.push_back(EntryOf(values, index));
    return found;
  }

  // How each vertex is moved by the bones that hold it, four in each set.
  template <class Read>
  static std::vector<glm::dmat4> Blend(const std::vector<glm::dmat4>& bones, const Read& read, std::size_t count) {
    std::vector<glm::dmat4> blended(count, glm::dmat4(0));
    std::vector<double> sums(count);
    for (int set = 0;; ++set) {
      const std::vector<Vector4> joints = read("JOINTS_" + std::to_string(set), Vector4(0)),
                                 weights = read("WEIGHTS_" + std::to_string(set), Vector4(0));
      if (joints.empty() || weights.empty()) break;
      for (std::size_t i = 0; i < count; ++i)
        for (int j = 0; j < Vector4::length(); ++j) {
          if (!(weights[i][j] > 0)) continue;
          const float bone = std::clamp(joints[i][j], 0.0f, static_cast<float>(bones.size()));
          blended[i] += static_cast<double>(weights[i][j]) * EntryOf(bones, static_cast<std::uint32_t>(bone));
          sums[i] += weights[i][j];
        }
    }
    for (std::size_t i = 0; i < count; ++i) blended[i] = sums[i] > 0 ? blended[i] / sums[i] : bones.front();
    return blended;
  }

  // Clockwise, while the file has triangles against the clock. Points are left out.
  Submesh SubmeshOf(const GltfPrimitive& primitive, std::uint32_t positions,
                    const std::optional<UnpackedMesh>& unpacked) {
    std::vector<std::uint32_t> corners;
    auto mode = static_cast<GltfMode>(primitive.Mode);
    if (unpacked) {
      _budget.Spend(unpacked->Corners.size());
      corners = unpacked->Corners;
      mode = GltfMode::Triangles;
    } else if (primitive.Indices) {
      _budget.Spend(_file.CountOf(*primitive.Indices));
      corners = _file.ReadIndices(*primitive.Indices);
    } else {
      _budget.Spend(_file.CountOf(positions));
      corners = Counted(_file.CountOf(positions));
    }
    Submesh submesh;
    const auto add = [&](std::initializer_list<std::size_t> places) {
      for (const std::size_t place : places) submesh.Indices.push_back(corners[place]);
    };
    const std::size_t count = corners.size();
    switch (mode) {
      case GltfMode::Triangles:
        for (std::size_t i = 0; i + 2 < count; i += 3) add({i, i + 2, i + 1});
        break;
      case GltfMode::TriangleStrip:
        for (std::size_t i = 0; i + 2 < count; ++i) i % 2 == 0 ? add({i, i + 2, i + 1}) : add({i + 1, i + 2, i});
        break;
      case GltfMode::TriangleFan:
        for (std::size_t i = 1; i + 1 < count; ++i) add({0, i + 1, i});
        break;
      case GltfMode::Lines:
        for (std::size_t i = 0; i + 1 < count; i += 2) add({i, i + 1});
        break;
      case GltfMode::LineLoop:
      case GltfMode::LineStrip:
        for (std::size_t i = 0; i + 1 < count; ++i) add({i, i + 1});
        if (mode == GltfMode::LineLoop && count > 2) add({count - 1, 0});
        break;
      default: break;
    }
    if (mode < GltfMode::Triangles) submesh.Topology = MeshTopology::Lines;
    return submesh;
  }

  const GlbFile _file;
  const GltfDescription& _description;
  GlbSurfaces _surfaces;
  VertexBudget _budget;
  std::map<std::tuple<std::uint32_t, double, double, double>, ReadMesh> _meshes;
  std::vector<glm::dmat4> _toModel;                               // of each node
  std::vector<std::pair<std::size_t, const GltfNode*>> _onBones;  // parts whose mesh needs all bones in their places
  ConvertedChunk _chunk;
  std::string _missing;  // why something is
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::Plan(const BimNodeViewModel&,
                                                                  const NodeResources& resources) const {
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
