#include "ProjectionRenderer.h"

#include "LineBuildUtils.h"
#include "ProceduralMeshUtils.h"
#include "Rays.h"

namespace plom {
namespace {

constexpr const char* ARROW = "Arrow";

// In the plane of x and y, its tip on +y, seen from -z as all flat pictures are.
MeshPtr ArrowMesh() {
  constexpr float HALF_WIDTH = 0.1f, HALF_LENGTH = 0.12f, NOTCH = 0.06f;  // metres
  static const MeshPtr mesh = [] {
    MeshData data;
    data.Positions = {
        {0, HALF_LENGTH, 0}, {HALF_WIDTH, -HALF_LENGTH, 0}, {0, -NOTCH, 0}, {-HALF_WIDTH, -HALF_LENGTH, 0}};
    data.Uv0.assign(data.Positions.size(), Vector4(0));
    data.Indices() = {0, 1, 2, 0, 2, 3};
    data.RecalculateNormals();
    return std::make_shared<Mesh>(std::move(data));
  }();
  return mesh;
}

}  // namespace

TexturePtr DashTexture() {
  constexpr int LENGTH = 32;
  static const TexturePtr texture = [] {
    Image image(1, LENGTH, WHITE);
    for (int y = LENGTH / 2; y < LENGTH; ++y) image.Set(0, y, {1, 1, 1, 0});
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }();
  return texture;
}

void ProjectionRenderer::OnCreated() { Object().Ensure<MeshRenderer>(); }

void ProjectionRenderer::SetVertices(std::vector<Vector3> vertices) {
  VertexRenderer::SetVertices(vertices.size() < 2 ? std::move(vertices)
                                                  : ProceduralMeshUtils::WithoutRepeats(std::move(vertices)));
}

MeshData ProjectionRenderer::MakeMesh() {
  MeshData mesh;
  mesh.Positions = LineBuildUtils::CreateLineVertices(Vertices(), UP, DashWidth);
  mesh.Indices() = LineBuildUtils::CreateLineTriangles(Vertices().size());
  for (const Vector2& uv : LineBuildUtils::CreateLineUvs(mesh.Positions.size(), Vertices(), _length))
    mesh.Uv0.emplace_back(uv, 0, 0);
  mesh.RecalculateNormals();
  return mesh;
}

void ProjectionRenderer::OnBuilt() {
  if (!Material) {
    Material = std::make_shared<plom::Material>(Shader);
    Material->SetMainTexture(DashTexture());
  }
  auto material = std::make_shared<plom::Material>(*Material);
  material->SetShader(Shader);
  material->SetRenderQueue(RenderQueue);
  material->SetMainColour(ProjectionColor);
  material->SetTextureScale("_MainTex", {1, _length / (2 * DashLength)});
  Object().Get<MeshRenderer>()->SetSharedMaterial(material);

  for (SceneObject* child : std::vector<SceneObject*>(Object().Children()))
    if (child->Name() == ARROW) Destroy(Ref<SceneObject>(child));
  if (ShowDirection) {
    const auto plain = std::make_shared<plom::Material>(*material);
    plain->SetMainTexture(nullptr);
    PlaceArrows(plain);
  }
  if (AddCollider) Object().Ensure<MeshCollider>();
}

void ProjectionRenderer::PlaceArrows(const MaterialPtr& material) {
  const float step = DashLength * static_cast<float>(DirectionSteps) * 2;
  const std::vector<Vector3>& line = Vertices();
  const bool isShort = _length < step;
  float next = isShort ? _length / 2 : step;  // from the start of the present stretch
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float length = glm::distance(line[i], line[i + 1]);
    const Vector3 way = ProceduralMeshUtils::DirectionOf(line[i + 1] - line[i]);
    for (; next < length; next += step) {
      AddArrow(line[i] + way * next, way, material);
      if (isShort) return;
    }
    next -= length;
  }
}

void ProjectionRenderer::AddArrow(const Vector3& place, const Vector3& way, const MaterialPtr& material) {
  const auto arrow = SceneObject::Create(ARROW, &Object());
  arrow->SetLocalPosition(place);
  arrow->SetLocalRotation(LookRotation(way) * FromEuler({90, 0, Direction ? 0.0f : 180.0f}));
  arrow->SetLocalScale(DirectionScale);
  auto& renderer = arrow->Add<MeshRenderer>();
  renderer.SetSharedMesh(ArrowMesh());
  renderer.SetSharedMaterial(material);
}

void ProjectionRenderer::SetColour(Colour colour) {
  if (ProjectionColor == colour) return;
  ProjectionColor = colour;
  if (!IsBuilt()) return;
  for (MeshRenderer* renderer : Object().GetAllInChildren<MeshRenderer>(true))
    renderer->SharedMaterial()->SetMainColour(colour);  // the band's, and the one that its arrows share
}

void ProjectionRenderer::SetTexture(TexturePtr texture) {
  Material = std::make_shared<plom::Material>(Material ? *Material : plom::Material(Shader));
  Material->SetMainTexture(texture);
  if (IsBuilt()) Object().Get<MeshRenderer>()->SharedMaterial()->SetMainTexture(std::move(texture));
}

void ProjectionRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& other = static_cast<ProjectionRenderer&>(copy);
  other.Material = Material;
  other.Shader = Shader;
  other.DashLength = DashLength;
  other.DashWidth = DashWidth;
  other.RenderQueue = RenderQueue;
  other.ShowDirection = ShowDirection;
  other.Direction = Direction;
  other.DirectionScale = DirectionScale;
  other.DirectionSteps = DirectionSteps;
  other.ProjectionColor = ProjectionColor;
  other.AddCollider = AddCollider;
  other._length = _length;
}

}  // namespace plom
