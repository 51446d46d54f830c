#include "ProjectionRenderer.h"

#include "DirectionArrows.h"
#include "LineBuildUtils.h"
#include "PitWatcher.h"
#include "ProceduralMeshUtils.h"
#include "Rays.h"

namespace plom {
namespace {

constexpr int RENDER_QUEUE = 3999;  // on top of what lies in the ground

MeshData BandAlong(const std::vector<Vector3>& line, float halfWidth) {
  MeshData mesh;
  mesh.Positions = LineBuildUtils::CreateLineVertices(line, UP, halfWidth);
  mesh.Indices() = LineBuildUtils::CreateLineTriangles(line.size());
  mesh.Uv0.reserve(mesh.Positions.size());
  float length = 0;
  for (const Vector2& uv : LineBuildUtils::CreateLineUvs(mesh.Positions.size(), line, length))
    mesh.Uv0.emplace_back(uv, 0, 0);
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

ProjectionRenderer::~ProjectionRenderer() {
  if (_watcher) _watcher->Forget(*this);
}

void ProjectionRenderer::OnCreated() {
  auto& renderer = Object().GetOrAdd<MeshRenderer>();
  if (renderer.SharedMaterial()) return;  // a copied band has its own
  const auto look = std::make_shared<Material>("Projection");
  look->SetMainTexture(DashTexture());
  look->SetRenderQueue(RENDER_QUEUE);
  look->SetFloat("_Cutoff", 0.5f);  // for shaders that would draw the gaps
  renderer.SetSharedMaterial(look);
}

void ProjectionRenderer::SetVertices(std::vector<Vector3> vertices) {
  VertexRenderer::SetVertices(vertices.size() < 2 ? std::move(vertices)
                                                  : ProceduralMeshUtils::WithoutDuplicates(std::move(vertices)));
}

VertexRenderer::MeshMaker ProjectionRenderer::PrepareMesh() {
  if (!_watcher) _watcher = Object().GetInParents<PitWatcher>();
  const std::optional<PitOpening> pit = _watcher ? _watcher->OpeningUnder(*this) : std::nullopt;
  _isCut = pit.has_value();
  return [line = Vertices(), halfWidth = DashWidth, pit] {
    const auto kept = ProceduralMeshUtils::SimplifyPolyline(line, ProceduralMeshUtils::SIMPLIFY_TOLERANCE);
    MeshData band = BandAlong(kept, halfWidth);
    if (pit) band = CutAtPit(band, *pit);
    band.RecalculateNormals();
    return band;
  };
}

void ProjectionRenderer::OnBuilt() {
  float length = 0;
  for (std::size_t i = 0; i + 1 < Vertices().size(); ++i) length += glm::distance(Vertices()[i], Vertices()[i + 1]);
  Look().SetTextureScale("_MainTex", {1, length / (2 * DashLength)});
  if (AddCollider) Object().GetOrAdd<MeshCollider>();

  if (!ShowDirection) return;
  if (!_arrowLook) _arrowLook = std::make_shared<Material>(Look());
  _arrowLook->SetMainTexture(nullptr);
  PlaceDirectionArrows(Object(), Vertices(), DashLength * static_cast<float>(DirectionSteps) * 2,
                       {Direction, DirectionScale, _arrowLook, IsMapProjection, DashLength},
                       [&](const Vector3& place) { return _isCut && _watcher->IsOverPit(Object().ToWorld(place)); });
}

Material& ProjectionRenderer::Look() const { return *Object().Get<MeshRenderer>()->SharedMaterial(); }

void ProjectionRenderer::SetColour(Colour colour) {
  Look().SetMainColour(colour);
  if (_arrowLook) _arrowLook->SetMainColour(colour);
}

void ProjectionRenderer::SetTexture(TexturePtr texture) { Look().SetMainTexture(std::move(texture)); }

void ProjectionRenderer::SetShader(const std::string& shader) {
  Look().SetShader(shader);
  if (_arrowLook) _arrowLook->SetShader(shader);
}

void ProjectionRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& other = static_cast<ProjectionRenderer&>(copy);
  other.DashLength = DashLength;
  other.DashWidth = DashWidth;
  other.ShowDirection = ShowDirection;
  other.Direction = Direction;
  other.DirectionScale = DirectionScale;
  other.DirectionSteps = DirectionSteps;
  other.IsMapProjection = IsMapProjection;
  other.AddCollider = AddCollider;
}

}  // namespace plom
