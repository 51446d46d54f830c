/*
 * Converts the bytes of a binary glTF file into a flat list of parts that name their parents by
 * index. GlbReader walks the nodes with a stack of its own; for each node it adds a part, then
 * attaches a mesh from a cache that nodes and instances share. Meshes with bones wait until the
 * walk is over, because their shape depends on the transformations of other nodes. Parts far from
 * the model's origin get a moved origin, for which their vertices and children must be corrected
 * by the same offset. A reader is good for one call of Read, which moves the result out.
 */
#include "EngineLog.h"
#include "GlbMeshes.h"
#include "MeshConverters.h"

namespace plom {
namespace {

// Compared with the depth of a node's parent. The model itself has depth 0 and a root node 1, so a
// chain of 101 nodes is still accepted.
constexpr int MAX_NESTING_DEPTH = 100;
// Limit for a part's scale plus the distance of its origin from the model's origin in metres. The distance is 0 if the
// part's origin was moved to the model's origin: see ParentPart.
constexpr double MAX_PART_DISTANCE = 1e8;
// Between 16,384 and 32,768, neighbouring floats are 1/512 apart, about 2 mm, so rounding changes
// a value by 1 mm at most.
constexpr double MAX_EXACT_FLOAT_DISTANCE = 20'000;      // metres; up to this distance, float is exact to a millimetre
constexpr std::uint32_t INSTANCE_COST_IN_VERTICES = 12;  // each instance of a mesh counts as this many vertices

template <int SIZE>
glm::vec<SIZE, double> ToVector(const std::vector<double>& numbers, const glm::vec<SIZE, double>& defaults) {
  // A list with the wrong number of entries is ignored as a whole, as is an empty one.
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

  // Scales first, then rotates, then moves. Multiplying the columns of the rotation matrix by the
  // scale puts the scale before the rotation.
  glm::dmat4 Matrix() const {
    glm::dmat4 matrix(glm::mat3_cast(Rotation));
    for (int i = 0; i < 3; ++i) matrix[i] *= Scale[i];
    matrix[3] = glm::dvec4(Position, 1);
    return matrix;
  }
};

Transform TransformOf(const GltfNode& node) {
  Transform transform;
  transform.Position = ToVector<3>(node.Translation, glm::dvec3(0));
  transform.Scale = ToVector<3>(node.Scale, glm::dvec3(1));
  // The file stores w last, whereas the constructor of dquat takes it first.
  const glm::dvec4 rotation = ToVector<4>(node.Rotation, {0, 0, 0, 1});
  transform.Rotation = glm::dquat(rotation.w, rotation.x, rotation.y, rotation.z);
  // A matrix replaces the separate values read above. It can be copied straight, as both glTF and
  // glm store it column by column.
  if (node.Matrix.size() == 16) {
    glm::dmat4 matrix;
    std::ranges::copy(node.Matrix, &matrix[0][0]);
    transform.Position = matrix[3];
    transform.Scale = {glm::length(matrix[0]), glm::length(matrix[1]), glm::length(matrix[2])};
    glm::dmat3 axes(matrix);
    // A rotation cannot mirror, so a mirroring matrix needs one negative scale. For a diagonal of
    // 1, 1, -3 the scale becomes -1, 1, 3, and the remaining axes are a half turn about y.
    if (glm::determinant(axes) < 0) transform.Scale.x = -transform.Scale.x;
    // An axis with scale 0 is divided by 1 instead, which avoids NaN in the rotation.
    for (int i = 0; i < 3; ++i) axes[i] /= transform.Scale[i] == 0 ? 1 : transform.Scale[i];
    transform.Rotation = glm::quat_cast(axes);
  }
  // The conversion to a matrix expects a quaternion of length 1. One of length 0 or with NaN
  // cannot be normalised.
  const double rotationLength = glm::length(transform.Rotation);
  if (!std::isfinite(rotationLength) || rotationLength == 0)
    throw std::runtime_error("A part of the model has an invalid rotation.");
  transform.Rotation /= rotationLength;
  return transform;
}

class GlbReader {
 public:
  explicit GlbReader(BytesPtr bytes)
      : _file(std::move(bytes)),
        _description(_file.Description),
        _vertexBudget(_file.MaxVertices()),
        _meshReader(_file, _vertexBudget),
        _nodeToModelTransforms(_description.Nodes.size(), glm::dmat4(1)) {}

  ConvertedChunk Read() {
    struct PendingNode {
      std::uint32_t Node;
      ParentPart Parent;
    };
    std::vector<PendingNode> pendingNodes;
    for (const std::uint32_t rootNode : RootNodes()) pendingNodes.push_back({rootNode, {}});
    std::vector<bool> isNodeRead(_description.Nodes.size());
    while (!pendingNodes.empty()) {
      // Copies the entry, as pop_back destroys it and later pushes may move the others.
      const auto [nodeIndex, parent] = pendingNodes.back();
      pendingNodes.pop_back();
      const GltfNode& node = EntryAt(_description.Nodes, nodeIndex);
      // Reading a node only once also ends the loop if the nodes form a cycle.
      if (isNodeRead[nodeIndex]) throw std::runtime_error("A part of the model has two parents, or contains itself.");
      if (parent.NestingDepth > MAX_NESTING_DEPTH) throw std::runtime_error("The model's parts are nested too deeply.");
      isNodeRead[nodeIndex] = true;
      const ParentPart nodePart = ReadNode(node, nodeIndex, parent);
      // Children are added after their parent has its part, so a part's parent index is lower than
      // its own index.
      for (const std::uint32_t child : node.Children) pendingNodes.push_back({child, nodePart});
    }
    // A bone may be a node that the walk reached after the mesh, so the matrices are complete only
    // now.
    for (const auto& [partIndex, node] : _meshesWithBones)
      SetPartMesh(_convertedParts[partIndex], ReadMeshWithBones(*node));
    if (const std::string& missingPartsReason = _meshReader.MissingPartsReason(); !missingPartsReason.empty()) {
      const auto hasShape = [](const ConvertedMesh& part) { return part.Shape != nullptr; };
      // Also throws if there are no parts at all, so front() below has an entry.
      if (std::ranges::none_of(_convertedParts, hasShape)) throw std::runtime_error(missingPartsReason);
      WriteLog(LogKind::Error, missingPartsReason);
      _convertedParts.front().IsIncomplete = true;
    }
    return std::move(_convertedParts);
  }

 private:
  // A part that can have children. If the part is more than MAX_EXACT_FLOAT_DISTANCE from the model's origin, its own
  // origin is moved to the model's origin, because float is not exact enough for larger distances.
  struct ParentPart {
    int PartIndex = -1;  // in _convertedParts; -1: the model itself
    int NestingDepth = 0;
    // Follows the file's transformations alone. A moved origin does not change it, so children and
    // bones can use it directly.
    glm::dmat4 PartToModel{1};
    glm::dvec3 Origin{0};  // the moved origin in coordinates of the part; 0 if it was not moved
  };
  std::vector<std::uint32_t> RootNodes() const {
    if (!_description.Scenes.empty()) return EntryAt(_description.Scenes, _description.Scene).Nodes;
    std::vector<bool> isChild(_description.Nodes.size());
    // Without a scene, the nodes that are nobody's child are the roots.
    for (const GltfNode& node : _description.Nodes)
      for (const std::uint32_t child : node.Children)
        if (child < isChild.size()) isChild[child] = true;
    std::vector<std::uint32_t> rootNodes;
    for (std::uint32_t i = 0; i < isChild.size(); ++i)
      if (!isChild[i]) rootNodes.push_back(i);
    return rootNodes;
  }

  ParentPart ReadNode(const GltfNode& node, std::uint32_t nodeIndex, const ParentPart& parent) {
    std::string partName = node.Name;
    if (partName.empty() && node.Mesh) partName = EntryAt(_description.Meshes, *node.Mesh).Name;
    if (partName.empty()) partName = std::to_string(nodeIndex);
    const ParentPart nodePart = AddPart(partName, TransformOf(node), parent);
    // Stored for nodes without a mesh too, as these can be bones.
    _nodeToModelTransforms[nodeIndex] = nodePart.PartToModel;
    if (!node.Mesh) return nodePart;
    if (node.Skin) {  // only the bones define the position of a skinned mesh, so it gets no parent
      // Notes the index that the next AddPart will use, so this line must come first. An index
      // stays valid while the list grows. The node's own part remains without a mesh and serves as
      // the parent of its children.
      _meshesWithBones.emplace_back(_convertedParts.size(), &node);
      AddPart(partName, {}, {});
    } else if (node.Extensions.Instances) {
      // Each instance becomes a child of the node's part, which gets no mesh itself.
      for (const Transform& transform : InstanceTransformsOf(*node.Extensions.Instances)) {
        const ParentPart instancePart = AddPart(partName, transform, nodePart);
        SetPartMesh(_convertedParts.back(), FindOrReadMesh(node, instancePart.Origin));
      }
    } else {
      SetPartMesh(_convertedParts.back(), FindOrReadMesh(node, nodePart.Origin));
    }
    return nodePart;
  }

  ParentPart AddPart(const std::string& partName, const Transform& transform, const ParentPart& parent) {
    ParentPart newPart{static_cast<int>(_convertedParts.size()), parent.NestingDepth + 1,
                       parent.PartToModel * transform.Matrix()};
    newPart.Origin = ChoosePartOrigin(newPart.PartToModel);
    // Places the new origin in the parent's coordinates, measured from the parent's own moved
    // origin. A part at x = 50,000 directly in the model, with scale 1, gets the origin -50,000
    // and thus the position 0. Its vertex at -49,990 is then stored 10 from the origin, before
    // mirroring.
    const glm::dvec3 positionInParent =
        transform.Position - parent.Origin + transform.Rotation * (transform.Scale * newPart.Origin);
    double maxScale = 0;
    for (int i = 0; i < 3; ++i) maxScale = std::max(maxScale, glm::length(glm::dvec3(newPart.PartToModel[i])));
    const glm::dvec3 originInModel(newPart.PartToModel * glm::dvec4(newPart.Origin, 1));
    // Written as a negated comparison so that NaN and infinity are rejected too.
    if (!(maxScale + glm::length(originInModel) < MAX_PART_DISTANCE))
      throw std::runtime_error("A part of the model is too far away.");

    ConvertedMesh& part =
        _convertedParts.emplace_back(ConvertedMesh{.ElementId = partName, .Parent = parent.PartIndex});
    part.Position = MirrorX(positionInParent);
    const auto& rotation = transform.Rotation;
    // Mirroring x keeps turns about the x axis and reverses those about y and z. The scale acts
    // along the part's own axes and stays as it is.
    part.Rotation = Quaternion(glm::dquat(rotation.w, rotation.x, -rotation.y, -rotation.z));
    part.Scale = transform.Scale;
    return newPart;
  }

  static glm::dvec3 ChoosePartOrigin(const glm::dmat4& partToModel) {
    const glm::dvec3 partPosition(partToModel[3]);
    const glm::dmat3 axes(partToModel);
    // Axes with determinant 0 have no inverse, so such a part keeps its origin however far away it
    // is.
    if (glm::length(partPosition) <= MAX_EXACT_FLOAT_DISTANCE || glm::determinant(axes) == 0) return glm::dvec3(0);
    // Finds the point of the part that lies on the model's origin. With scale 2 and position
    // 30,000 it is -15,000, as 2 * -15,000 + 30,000 = 0.
    return -(glm::inverse(axes) * partPosition);
  }

  static void SetPartMesh(ConvertedMesh& part, const GlbMesh& mesh) {
    part.Shape = mesh.Shape;
    part.SubmeshMaterials = mesh.SubmeshMaterials;
  }

  std::vector<Transform> InstanceTransformsOf(const GltfInstances& instances) {
    std::vector<Transform> instanceTransforms;
    const auto readInstanceAttribute = [&](const char* name, const Vector4& defaults, auto setValue) {
      const std::uint32_t* accessor = FindByKey(instances.Attributes, name);
      if (!accessor) return;
      if (!_file.HasAccessorData(*accessor))
        throw std::runtime_error("The positions of the model's parts are stored in an unsupported way.");
      const std::uint32_t instanceCount = _file.EntryCountOf(*accessor);
      // The first attribute with entries sets the number of instances, and the others are read for
      // that number. The cost is spent before the list is allocated, and in 64 bits, as 400
      // million instances times 12 would overflow 32 bits.
      if (instanceTransforms.empty()) {
        _vertexBudget.SpendVertices(std::uint64_t{INSTANCE_COST_IN_VERTICES} * instanceCount);
        instanceTransforms.resize(instanceCount);
      }
      const std::vector<Vector4> attributeValues =
          _file.ReadVectors(*accessor, SequentialIndices(instanceTransforms.size()), defaults);
      for (std::size_t i = 0; i < instanceTransforms.size(); ++i)
        setValue(instanceTransforms[i], glm::dvec4(attributeValues[i]));
    };
    readInstanceAttribute("TRANSLATION", Vector4(0),
                          [](Transform& transform, const glm::dvec4& value) { transform.Position = value; });
    readInstanceAttribute("SCALE", Vector4(1),
                          [](Transform& transform, const glm::dvec4& value) { transform.Scale = value; });
    readInstanceAttribute("ROTATION", {0, 0, 0, 1}, [](Transform& transform, const glm::dvec4& value) {
      const double rotationLength = glm::length(value);
      // A rotation of length 0 cannot be normalised, so the instance keeps the default, which is
      // no rotation.
      if (rotationLength > 0) transform.Rotation = glm::dquat(value.w, value.x, value.y, value.z) / rotationLength;
    });
    return instanceTransforms;
  }

  // Returns the mesh of a node. Nodes with the same mesh, origin and weights share it.
  const GlbMesh& FindOrReadMesh(const GltfNode& node, const glm::dvec3& origin) {
    // The origin is part of the key because the vertices are stored relative to it. Parts that
    // were not moved have the origin 0 and can share a mesh. References to the entries of a
    // std::map stay valid when others are added.
    const auto [cachedMesh, isNewMesh] =
        _cachedMeshes.try_emplace({*node.Mesh, origin.x, origin.y, origin.z, node.Weights});
    if (isNewMesh) cachedMesh->second = _meshReader.ReadMesh(*node.Mesh, {origin, node.Weights});
    return cachedMesh->second;
  }

  GlbMesh ReadMeshWithBones(const GltfNode& node) {
    const GltfSkin& skin = EntryAt(_description.Skins, *node.Skin);
    std::vector<Matrix4> inverseBindMatrices(skin.Joints.size(), Matrix4(1));
    if (skin.InverseBindMatrices)
      inverseBindMatrices = _file.ReadMatrices(*skin.InverseBindMatrices, inverseBindMatrices.size());
    GlbMeshPose meshPose{.Weights = node.Weights};
    // Each matrix takes a vertex from the mesh to the bone's own space and from there to the
    // model. The pose keeps the origin 0, which fits the part that ReadNode added without a parent
    // or transformation.
    for (std::size_t i = 0; i < inverseBindMatrices.size(); ++i)
      meshPose.BoneTransforms.push_back(EntryAt(_nodeToModelTransforms, skin.Joints[i]) *
                                        glm::dmat4(inverseBindMatrices[i]));
    return _meshReader.ReadMesh(*node.Mesh, meshPose);
  }

  // Must stay the first member: members are initialised in the order of declaration, and the next
  // ones use the file. The mesh reader also keeps references to the file and the budget.
  const GlbFile _file;
  const GltfDescription& _description;
  VertexBudget _vertexBudget;
  GlbMeshes _meshReader;
  std::map<std::tuple<std::uint32_t, double, double, double, std::vector<float>>, GlbMesh> _cachedMeshes;
  std::vector<glm::dmat4> _nodeToModelTransforms;                         // by index of the node
  std::vector<std::pair<std::size_t, const GltfNode*>> _meshesWithBones;  // read last, when all bones are known
  ConvertedChunk _convertedParts;
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::CreateConversions(const BimNodeViewModel&,
                                                                               const NodeResources& resources) const {
  // Holds the bytes itself, so it does not depend on the resources when it runs. The file is
  // parsed only then, with a new reader for each run.
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
