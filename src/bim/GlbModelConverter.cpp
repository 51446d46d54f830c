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
      const Vector3 own = glm::abs(part.Scale);
      const float ownScale = scale * std::max({own.x, own.y, own.z});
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
      const Surface* surface = primitive.Material ? &SurfaceOf(*primitive.Material) : nullptr;
      AddPrimitive(primitive, surface, data);
      known->second.Looks.push_back(surface ? surface->Look : MeshLook());
    }
    if (!data.Colours.empty()) data.Colours.resize(data.Positions.size(), WHITE);
    SeparateGlass(data, known->second.Looks);
    if (!data.Positions.empty()) known->second.Shape = FinishMesh(std::move(data));
    return known->second;
  }

  // Of a material, and how its pictures lie.
  struct Surface {
    MeshLook Look;
    bool IsOpaque = true;  // whatever its colours and pictures tell
    GltfTextureTransform Transform;
  };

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

  void AddPrimitive(const GltfPrimitive& primitive, const Surface* surface, MeshData& mesh) {
    const auto& attributes = primitive.Attributes;
    if (!attributes.Position) throw std::runtime_error("A mesh of the model has no vertices.");
    MeshData part;
    part.Submeshes.front() = TrianglesOf(primitive, *attributes.Position);
    std::vector<std::uint32_t>& indices = part.Indices();
    if (indices.empty()) {
      mesh.Submeshes.emplace_back();
      return;
    }

    const std::vector<std::uint32_t> used = TakeVertices(indices);
    _budget.Spend(used.size());
    for (const Vector4& place : _file.ReadVectors(*attributes.Position, used, Vector4(0)))
      part.Positions.push_back(Mirrored(place));
    if (attributes.Normal)
      for (const Vector4& normal : _file.ReadVectors(*attributes.Normal, used, Vector4(0)))
        part.Normals.push_back(Mirrored(normal));
    else
      part.RecalculateNormals();
    part.Uv0.resize(used.size(), Vector4(0));
    if (attributes.TextureCoordinate) {
      part.Uv0 = _file.ReadVectors(*attributes.TextureCoordinate, used, Vector4(0));
      if (surface) Lay(part.Uv0, surface->Transform);
      for (Vector4& place : part.Uv0) place.y = 1 - place.y;
    }
    if (attributes.Colour)
      for (const Vector4& colour : _file.ReadVectors(*attributes.Colour, used, Vector4(1))) {
        part.Colours.push_back(ToGamma(colour));
        if (!surface || surface->IsOpaque) part.Colours.back().A = 1;
      }
    Append(std::move(part), mesh);
  }

  // In the file's texture places, whose second number grows downwards.
  static void Lay(std::vector<Vector4>& places, const GltfTextureTransform& transform) {
    if (transform == GltfTextureTransform()) return;
    const Vector2 offset = VectorOf<2>(transform.Offset, Vector2(0)), scale = VectorOf<2>(transform.Scale, Vector2(1));
    const float cosine = std::cos(transform.Rotation), sine = std::sin(transform.Rotation);
    for (Vector4& place : places) {
      const Vector2 scaled = scale * Vector2(place);
      place.x = cosine * scaled.x + sine * scaled.y + offset.x;
      place.y = -sine * scaled.x + cosine * scaled.y + offset.y;
    }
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

  const Surface& SurfaceOf(std::uint32_t index) {
    const GltfMaterial& material = EntryOf(_description.Materials, index);
    const auto [known, isNew] = _surfaces.try_emplace(index);
    if (isNew) known->second = Read(material);
    return known->second;
  }

  Surface Read(const GltfMaterial& material) {
    Surface surface;
    const auto& metallic = material.PbrMetallicRoughness;
    const auto& specular = material.Extensions.Specular;
    const GltfSurface* colours = nullptr;
    if (specular) colours = &*specular;
    if (metallic) colours = &*metallic;
    surface.IsOpaque = material.AlphaMode != "BLEND" && material.AlphaMode != "MASK";

    // All pictures of a surface lie on it in the one way that its vertices can tell.
    std::vector<const std::optional<GltfTextureReference>*> pictures;
    if (colours) pictures.push_back(&colours->Picture);
    if (metallic) pictures.push_back(&metallic->MetallicRoughnessTexture);
    if (specular) pictures.push_back(&specular->SpecularGlossinessTexture);
    for (const auto* picture : {&material.NormalTexture, &material.OcclusionTexture, &material.EmissiveTexture})
      pictures.push_back(picture);
    const auto first = std::ranges::find_if(pictures, [](const auto* picture) { return picture->has_value(); });
    if (first != pictures.end()) surface.Transform = TransformOf(***first);
    const auto mapOf = [&](const std::optional<GltfTextureReference>& reference) -> TexturePtr {
      if (!reference || TransformOf(*reference) != surface.Transform) return nullptr;
      return PictureOf(*reference, false);
    };

    MeshLook& look = surface.Look;
    SurfaceFinish& finish = look.Finish;
    if (colours) {
      look.Tint = ToGamma(VectorOf<4>(colours->Colour, Vector4(1)));
      if (colours->Picture) look.Picture = PictureOf(*colours->Picture, surface.IsOpaque);
    }
    if (specular) {
      finish.Glossiness = specular->GlossinessFactor;
      finish.GlossMap = mapOf(specular->SpecularGlossinessTexture);
    }
    if (metallic) {
      finish.Metallic = metallic->MetallicFactor;
      finish.Roughness = metallic->RoughnessFactor;
      finish.MetallicMap = mapOf(metallic->MetallicRoughnessTexture);
    }
    finish.BumpMap = mapOf(material.NormalTexture);
    if (finish.BumpMap) finish.BumpScale = material.NormalTexture->Scale;
    finish.OcclusionMap = mapOf(material.OcclusionTexture);
    finish.GlowMap = mapOf(material.EmissiveTexture);
    const Vector3 glow = VectorOf<3>(material.EmissiveFactor, Vector3(0));
    for (int i = 0; i < 3; ++i) finish.Glow[static_cast<std::size_t>(i)] = ToGamma(std::clamp(glow[i], 0.0f, 1.0f));
    finish.IsDoubleSided = material.DoubleSided;
    if (surface.IsOpaque) look.Tint.A = 1;
    if (material.AlphaMode == "MASK") finish.Cutoff = material.AlphaCutoff;
    look.IsGlass = material.AlphaMode == "BLEND";
    return surface;
  }

  static GltfTextureTransform TransformOf(const GltfTextureReference& reference) {
    GltfTextureTransform transform = reference.Extensions.Transform.value_or(GltfTextureTransform());
    if (reference.TexCoord != 0 || transform.TexCoord != 0)
      WriteLog(LogKind::Error, "Multiple UV sets are not supported!");
    transform.TexCoord = 0;
    return transform;
  }

  // Without a picture that cannot be had, the model stands all the same.
  TexturePtr PictureOf(const GltfTextureReference& reference, bool isOpaque) {
    const auto missing = [](const char* what, std::uint32_t index) {
      WriteLog(LogKind::Error, Format("{0} #{1} not found", what, index));
      return nullptr;
    };
    if (reference.Index >= _description.Textures.size()) return missing("Texture", reference.Index);
    const GltfIndex image = _description.Textures[reference.Index].Source;
    if (!image) return nullptr;  // it comes in a format that nobody here reads
    if (*image >= _description.Images.size()) return missing("Image", *image);
    const auto [known, isNew] = _pictures.try_emplace({*image, isOpaque});
    if (isNew) try {
        known->second = Read(_description.Images[*image], isOpaque);
      } catch (...) {
        WriteException(std::current_exception());
      }
    return known->second;
  }

  TexturePtr Read(const GltfImage& image, bool isOpaque) const {
    if (!image.BufferView) throw std::runtime_error("A picture of the model lies in another file.");
    auto picture =
        Texture::Decode(std::string(_file.BytesOf(*image.BufferView)), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
    constexpr std::size_t CHANNELS = 4, ALPHA = 3;
    const std::vector<std::uint8_t>& stored = picture->Pixels().Rgba;
    bool isSolid = true;
    for (std::size_t i = ALPHA; i < stored.size(); i += CHANNELS) isSolid &= stored[i] == 255;
    if (isSolid || !isOpaque) return picture;
    Image solid = picture->Pixels();
    for (std::size_t i = ALPHA; i < solid.Rgba.size(); i += CHANNELS) solid.Rgba[i] = 255;
    return std::make_shared<Texture>(std::move(solid), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }

  const GlbFile _file;
  const GltfDescription& _description;
  VertexBudget _budget;
  std::map<std::uint32_t, ReadMesh> _meshes;
  std::map<std::uint32_t, Surface> _surfaces;
  std::map<std::pair<std::uint32_t, bool>, TexturePtr> _pictures;  // by image, and whether it has lost its alpha
};

}  // namespace

std::vector<BaseBinConverter::Conversion> GlbModelConverter::Plan(const BimNodeViewModel&,
                                                                  const NodeResources& resources) const {
  return {[bytes = resources.Mesh] { return GlbReader(bytes).Read(); }};
}

}  // namespace plom
