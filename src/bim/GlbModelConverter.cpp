#include "EngineLog.h"
#include "GlbMeshes.h"
#include "MeshConverters.h"

namespace plom {
namespace {

constexpr int DEEPEST_NESTING = 100;
constexpr double FARTHEST_PLACE = 1e8;     // metres from the model's origin; also the largest scale
constexpr double EXACT_PLACE = 20'000;     // metres up to which single precision tells a millimetre
constexpr std::uint32_t OBJECT_COST = 12;  // vertices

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
        _budget(_file.MaxVertices()),
        _reader(_file, _budget),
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
    if (const std::string& missing = _reader.Missing(); !missing.empty()) {
      const auto hasShape = [](const ConvertedMesh& part) { return part.Shape != nullptr; };
      if (std::ranges::none_of(_chunk, hasShape)) throw std::runtime_error(missing);
      WriteLog(LogKind::Error, missing);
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
        SetShape(_chunk.back(), MeshOf(node, copy.Origin));
      }
    } else {
      SetShape(_chunk.back(), MeshOf(node, holder.Origin));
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

  static void SetShape(ConvertedMesh& part, const GlbMesh& mesh) {
    part.Shape = mesh.Shape;
    part.SubmeshMaterials = mesh.SubmeshMaterials;
  }

  std::vector<Place> PlacesOf(const GltfInstances& instances) {
    std::vector<Place> places;
    const auto read = [&](const char* name, const Vector4& otherwise, auto set) {
      const std::uint32_t* accessor = FindIn(instances.Attributes, name);
      if (!accessor) return;
      if (!_file.HasData(*accessor)) throw std::runtime_error("The places of the model's parts are unknown.");
      const std::uint32_t count = _file.CountOf(*accessor);
      if (places.empty()) {
        _budget.Spend(std::uint64_t{OBJECT_COST} * count);
        places.resize(count);
      }
      const std::vector<Vector4> values = _file.ReadVectors(*accessor, SequentialIndices(places.size()), otherwise);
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

  // Parts may share a mesh.
  const GlbMesh& MeshOf(const GltfNode& node, const glm::dvec3& origin) {
    const auto [known, isNew] = _meshes.try_emplace({*node.Mesh, origin.x, origin.y, origin.z, node.Weights});
    if (isNew) known->second = _reader.Read(*node.Mesh, {origin, node.Weights});
    return known->second;
  }

  GlbMesh MeshOnBones(const GltfNode& node) {
    const GltfSkin& skin = EntryOf(_description.Skins, *node.Skin);
    std::vector<Matrix4> toBones(skin.Joints.size(), Matrix4(1));
    if (skin.InverseBindMatrices) toBones = _file.ReadMatrices(*skin.InverseBindMatrices, toBones.size());
    GlbMeshPose setting{.Weights = node.Weights};
    for (std::size_t i = 0; i < toBones.size(); ++i)
      setting.Bones.push_back(EntryOf(_toModel, skin.Joints[i]) * glm::dmat4(toBones[i]));
    return _reader.Read(*node.Mesh, setting);
  }

  const GlbFile _file;
  const GltfDescription& _description;
  VertexBudget _budget;
  GlbMeshes _reader;
  std::map<std::tuple<std::uint32_t, double, double, double, std::vector<float>>, GlbMesh> _meshes;
  std::vector<glm::dmat4> _toModel;                               // of each node
  std::vector<std::pair<std::size_t, const GltfNode*>> _onBones;  // parts whose mesh needs all bones in their places
  ConvertedChunk _chunk;
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::Plan(const BimNodeViewModel&,
                                                                  const NodeResources& resources) const {
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
