#include "EngineLog.h"
#include "GlbMeshes.h"
#include "MeshConverters.h"

namespace plom {
namespace {

constexpr int MAX_NESTING = 100;
constexpr double MAX_DISTANCE = 1e8;           // metres from the model's origin; also the maximum scale
constexpr double MAX_EXACT_DISTANCE = 20'000;  // metres; up to this distance, float is exact to a millimetre
constexpr std::uint32_t OBJECT_COST = 12;      // what an object costs, in vertices

template <int SIZE>
glm::vec<SIZE, double> VectorOf(const std::vector<double>& numbers, const glm::vec<SIZE, double>& defaults) {
  if (numbers.size() != SIZE) return defaults;
  glm::vec<SIZE, double> vector;
  std::ranges::copy(numbers, &vector[0]);
  return vector;
}

// The transformation of a part relative to its parent.
struct Transform {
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

Transform TransformOf(const GltfNode& node) {
  Transform transform;
  transform.Position = VectorOf<3>(node.Translation, glm::dvec3(0));
  transform.Scale = VectorOf<3>(node.Scale, glm::dvec3(1));
  const glm::dvec4 rotation = VectorOf<4>(node.Rotation, {0, 0, 0, 1});
  transform.Rotation = glm::dquat(rotation.w, rotation.x, rotation.y, rotation.z);
  if (node.Matrix.size() == 16) {
    glm::dmat4 matrix;
    std::ranges::copy(node.Matrix, &matrix[0][0]);
    transform.Position = matrix[3];
    transform.Scale = {glm::length(matrix[0]), glm::length(matrix[1]), glm::length(matrix[2])};
    glm::dmat3 axes(matrix);
    if (glm::determinant(axes) < 0) transform.Scale.x = -transform.Scale.x;
    for (int i = 0; i < 3; ++i) axes[i] /= transform.Scale[i] == 0 ? 1 : transform.Scale[i];
    transform.Rotation = glm::quat_cast(axes);
  }
  const double length = glm::length(transform.Rotation);
  if (!std::isfinite(length) || length == 0) throw std::runtime_error("A part of the model has an invalid rotation.");
  transform.Rotation /= length;
  return transform;
}

class GlbReader {
 public:
  explicit GlbReader(BytesPtr bytes)
      : _file(std::move(bytes)),
        _description(_file.Description),
        _vertexBudget(_file.MaxVertices()),
        _meshReader(_file, _vertexBudget),
        _nodeToModel(_description.Nodes.size(), glm::dmat4(1)) {}

  ConvertedChunk Read() {
    struct PendingNode {
      std::uint32_t Node;
      ParentPart Parent;
    };
    std::vector<PendingNode> pendingNodes;
    for (const std::uint32_t root : Roots()) pendingNodes.push_back({root, {}});
    std::vector<bool> isNodeRead(_description.Nodes.size());
    while (!pendingNodes.empty()) {
      const auto [index, parent] = pendingNodes.back();
      pendingNodes.pop_back();
      const GltfNode& node = EntryOf(_description.Nodes, index);
      if (isNodeRead[index]) throw std::runtime_error("A part of the model has two parents, or contains itself.");
      if (parent.Depth > MAX_NESTING) throw std::runtime_error("The model's parts are nested too deeply.");
      isNodeRead[index] = true;
      const ParentPart asParent = ReadNode(node, index, parent);
      for (const std::uint32_t child : node.Children) pendingNodes.push_back({child, asParent});
    }
    for (const auto& [part, node] : _meshesWithBones) SetShape(_chunk[part], ReadMeshWithBones(*node));
    if (const std::string& missingReason = _meshReader.MissingReason(); !missingReason.empty()) {
      const auto hasShape = [](const ConvertedMesh& part) { return part.Shape != nullptr; };
      if (std::ranges::none_of(_chunk, hasShape)) throw std::runtime_error(missingReason);
      WriteLog(LogKind::Error, missingReason);
      _chunk.front().IsIncomplete = true;
    }
    return std::move(_chunk);
  }

 private:
  // A part that can have children. If it is far away, its origin is moved to that of the model, because float would not
  // be exact there.
  struct ParentPart {
    int Index = -1;
    int Depth = 0;
    glm::dmat4 ToModel{1};
    glm::dvec3 Origin{0};  // the moved origin, in the part's own coordinates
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

  ParentPart ReadNode(const GltfNode& node, std::uint32_t index, const ParentPart& parent) {
    std::string name = node.Name;
    if (name.empty() && node.Mesh) name = EntryOf(_description.Meshes, *node.Mesh).Name;
    if (name.empty()) name = std::to_string(index);
    const ParentPart asParent = AddPart(name, TransformOf(node), parent);
    _nodeToModel[index] = asParent.ToModel;
    if (!node.Mesh) return asParent;
    if (node.Skin) {  // only the bones define the position of a skinned mesh, so it gets no parent
      _meshesWithBones.emplace_back(_chunk.size(), &node);
      AddPart(name, {}, {});
    } else if (node.Extensions.Instances) {
      for (const Transform& transform : TransformsOf(*node.Extensions.Instances)) {
        const ParentPart instance = AddPart(name, transform, asParent);
        SetShape(_chunk.back(), MeshOf(node, instance.Origin));
      }
    } else {
      SetShape(_chunk.back(), MeshOf(node, asParent.Origin));
    }
    return asParent;
  }

  ParentPart AddPart(const std::string& name, const Transform& transform, const ParentPart& parent) {
    ParentPart asParent{static_cast<int>(_chunk.size()), parent.Depth + 1, parent.ToModel * transform.Matrix()};
    asParent.Origin = OriginOf(asParent.ToModel);
    const glm::dvec3 position =
        transform.Position - parent.Origin + transform.Rotation * (transform.Scale * asParent.Origin);
    double scale = 0;
    for (int i = 0; i < 3; ++i) scale = std::max(scale, glm::length(glm::dvec3(asParent.ToModel[i])));
    const glm::dvec3 originInModel(asParent.ToModel * glm::dvec4(asParent.Origin, 1));
    if (!(scale + glm::length(originInModel) < MAX_DISTANCE))
      throw std::runtime_error("A part of the model is too far away.");

    ConvertedMesh& part = _chunk.emplace_back(ConvertedMesh{.ElementId = name, .Parent = parent.Index});
    part.Position = Mirrored(position);
    const auto& rotation = transform.Rotation;
    part.Rotation = Quaternion(glm::dquat(rotation.w, rotation.x, -rotation.y, -rotation.z));
    part.Scale = transform.Scale;
    return asParent;
  }

  static glm::dvec3 OriginOf(const glm::dmat4& toModel) {
    const glm::dvec3 position(toModel[3]);
    const glm::dmat3 axes(toModel);
    if (glm::length(position) <= MAX_EXACT_DISTANCE || glm::determinant(axes) == 0) return glm::dvec3(0);
    return -(glm::inverse(axes) * position);
  }

  static void SetShape(ConvertedMesh& part, const GlbMesh& mesh) {
    part.Shape = mesh.Shape;
    part.SubmeshMaterials = mesh.SubmeshMaterials;
  }

  std::vector<Transform> TransformsOf(const GltfInstances& instances) {
    std::vector<Transform> transforms;
    const auto readAttribute = [&](const char* name, const Vector4& defaults, auto set) {
      const std::uint32_t* accessor = FindIn(instances.Attributes, name);
      if (!accessor) return;
      if (!_file.HasData(*accessor))
        throw std::runtime_error("The positions of the model's parts are stored in an unsupported way.");
      const std::uint32_t count = _file.CountOf(*accessor);
      if (transforms.empty()) {
        _vertexBudget.Spend(std::uint64_t{OBJECT_COST} * count);
        transforms.resize(count);
      }
      const std::vector<Vector4> values = _file.ReadVectors(*accessor, SequentialIndices(transforms.size()), defaults);
      for (std::size_t i = 0; i < transforms.size(); ++i) set(transforms[i], glm::dvec4(values[i]));
    };
    readAttribute("TRANSLATION", Vector4(0),
                  [](Transform& transform, const glm::dvec4& value) { transform.Position = value; });
    readAttribute("SCALE", Vector4(1), [](Transform& transform, const glm::dvec4& value) { transform.Scale = value; });
    readAttribute("ROTATION", {0, 0, 0, 1}, [](Transform& transform, const glm::dvec4& value) {
      const double length = glm::length(value);
      if (length > 0) transform.Rotation = glm::dquat(value.w, value.x, value.y, value.z) / length;
    });
    return transforms;
  }

  // Returns the mesh of a node. Nodes with the same mesh, origin and weights share it.
  const GlbMesh& MeshOf(const GltfNode& node, const glm::dvec3& origin) {
    const auto [cached, isNew] = _meshes.try_emplace({*node.Mesh, origin.x, origin.y, origin.z, node.Weights});
    if (isNew) cached->second = _meshReader.Read(*node.Mesh, {origin, node.Weights});
    return cached->second;
  }

  GlbMesh ReadMeshWithBones(const GltfNode& node) {
    const GltfSkin& skin = EntryOf(_description.Skins, *node.Skin);
    std::vector<Matrix4> toBones(skin.Joints.size(), Matrix4(1));
    if (skin.InverseBindMatrices) toBones = _file.ReadMatrices(*skin.InverseBindMatrices, toBones.size());
    GlbMeshPose pose{.Weights = node.Weights};
    for (std::size_t i = 0; i < toBones.size(); ++i)
      pose.Bones.push_back(EntryOf(_nodeToModel, skin.Joints[i]) * glm::dmat4(toBones[i]));
    return _meshReader.Read(*node.Mesh, pose);
  }

  const GlbFile _file;
  const GltfDescription& _description;
  VertexBudget _vertexBudget;
  GlbMeshes _meshReader;
  std::map<std::tuple<std::uint32_t, double, double, double, std::vector<float>>, GlbMesh> _meshes;
  std::vector<glm::dmat4> _nodeToModel;                                   // transformations by node
  std::vector<std::pair<std::size_t, const GltfNode*>> _meshesWithBones;  // read last, when all bones are known
  ConvertedChunk _chunk;
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::CreateConversions(const BimNodeViewModel&,
                                                                               const NodeResources& resources) const {
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
