/*
 * Builds a flat strip along a polyline and lays a repeating dash texture on it. SetVertices stores
 * the line, CreateMeshMaker packs what the build needs into a function, and OnMeshBuilt then fits
 * the dashes, collider and arrows to the result. OnCreated has to come before the setters for
 * colour, texture and shader, as these change the material that it puts on the MeshRenderer.
 * CreateMeshMaker notes in _isCutAtPit whether the strip is cut, and OnMeshBuilt uses this when it
 * places the arrows.
 */
#include "ProjectionRenderer.h"

#include "DirectionArrows.h"
#include "LineBuildUtils.h"
#include "PitWatcher.h"
#include "ProceduralMeshUtils.h"
#include "Rays.h"

namespace plom {
namespace {

constexpr int RENDER_QUEUE = 3999;  // drawn on top of objects in the ground

MeshData CreateStrip(const std::vector<Vector3>& line, float halfWidth) {
  MeshData strip;
  strip.Positions = LineBuildUtils::CreateLineVertices(line, UP, halfWidth);
  strip.Indices() = LineBuildUtils::CreateLineTriangles(line.size());
  strip.Uv0.reserve(strip.Positions.size());
  float length = 0;
  for (const Vector2& uv : LineBuildUtils::CreateLineUvs(strip.Positions.size(), line, length))
    strip.Uv0.emplace_back(uv, 0, 0);
  return strip;
}

}  // namespace

TexturePtr DashTexture() {
  constexpr int LENGTH = 32;
  static const TexturePtr texture = [] {
    Image image(1, LENGTH, WHITE);
    // Rows 0 to 15 stay opaque and rows 16 to 31 get alpha 0. Their colour stays white, so that
    // filtering does not darken the ends of the dashes.
    for (int y = LENGTH / 2; y < LENGTH; ++y) image.SetPixel(0, y, {1, 1, 1, 0});
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }();
  return texture;
}

ProjectionRenderer::~ProjectionRenderer() {
  if (_pitWatcher) _pitWatcher->Remove(*this);
}

void ProjectionRenderer::OnCreated() {
  auto& renderer = Object().GetOrAdd<MeshRenderer>();
  if (renderer.SharedMaterial()) return;  // a copied mark already has a material
  const auto material = std::make_shared<Material>("Projection");
  material->SetMainTexture(DashTexture());
  material->SetRenderQueue(RENDER_QUEUE);
  material->SetFloat("_Cutoff", 0.5f);  // lets other shaders leave out the gaps between dashes
  renderer.SetSharedMaterial(material);
}

void ProjectionRenderer::SetVertices(std::vector<Vector3> vertices) {
  // Just one branch of the conditional runs, so the vector is moved from once, after its size was
  // read.
  VertexRenderer::SetVertices(vertices.size() < 2 ? std::move(vertices)
                                                  : ProceduralMeshUtils::WithoutDuplicatePoints(std::move(vertices)));
}

VertexRenderer::MeshMaker ProjectionRenderer::CreateMeshMaker() {
  // If no parent has a watcher, the search is repeated at the next build.
  if (!_pitWatcher) _pitWatcher = Object().GetInParents<PitWatcher>();
  const std::optional<PitOpening> pit = _pitWatcher ? _pitWatcher->FindPitBelow(*this) : std::nullopt;
  _isCutAtPit = pit.has_value();
  // The function owns copies of the line, width and pit and does not capture this, so later
  // changes to the component do not affect it.
  return [line = Vertices(), halfWidth = DashWidth, pit] {
    const auto simplifiedLine = ProceduralMeshUtils::SimplifyPolyline(line, ProceduralMeshUtils::SIMPLIFY_TOLERANCE);
    MeshData strip = CreateStrip(simplifiedLine, halfWidth);
    if (pit) strip = CutMarkAtPit(strip, *pit);
    // Comes after the cut, so that the normals match the final vertices.
    strip.RecalculateNormals();
    return strip;
  };
}

void ProjectionRenderer::OnMeshBuilt() {
  float length = 0;
  for (std::size_t i = 0; i + 1 < Vertices().size(); ++i) length += glm::distance(Vertices()[i], Vertices()[i + 1]);
  // One repeat of the texture is a dash and a gap. A line of 3 m with a DashLength of 0.05 gets 3
  // / 0.1 = 30 repeats.
  MarkMaterial().SetTextureScale("_MainTex", {1, length / (2 * DashLength)});
  if (AddCollider) Object().GetOrAdd<MeshCollider>();

  if (!ShowDirection) return;
  // The copy starts with the mark's colour and shader. SetColour and SetShader then change both
  // materials.
  if (!_arrowMaterial) _arrowMaterial = std::make_shared<Material>(MarkMaterial());
  _arrowMaterial->SetMainTexture(nullptr);
  // With the default values, the spacing is 0.05 * 10 * 2 = 1 m.
  PlaceDirectionArrows(
      Object(), Vertices(), DashLength * static_cast<float>(DirectionSteps) * 2,
      {Direction, DirectionScale, _arrowMaterial, IsMapProjection, DashLength},
      [&](const Vector3& position) { return _isCutAtPit && _pitWatcher->IsPointOverPit(Object().ToWorld(position)); });
}

Material& ProjectionRenderer::MarkMaterial() const { return *Object().Get<MeshRenderer>()->SharedMaterial(); }

void ProjectionRenderer::SetColour(Colour colour) {
  MarkMaterial().SetMainColour(colour);
  if (_arrowMaterial) _arrowMaterial->SetMainColour(colour);
}

void ProjectionRenderer::SetTexture(TexturePtr texture) { MarkMaterial().SetMainTexture(std::move(texture)); }

void ProjectionRenderer::SetShader(const std::string& shader) {
  MarkMaterial().SetShader(shader);
  if (_arrowMaterial) _arrowMaterial->SetShader(shader);
}

// The arrow material, the watcher and the pit flag are not copied, as the copy gets its own when
// it is built.
void ProjectionRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& rendererCopy = static_cast<ProjectionRenderer&>(copy);
  rendererCopy.DashLength = DashLength;
  rendererCopy.DashWidth = DashWidth;
  rendererCopy.ShowDirection = ShowDirection;
  rendererCopy.Direction = Direction;
  rendererCopy.DirectionScale = DirectionScale;
  rendererCopy.DirectionSteps = DirectionSteps;
  rendererCopy.IsMapProjection = IsMapProjection;
  rendererCopy.AddCollider = AddCollider;
}

}  // namespace plom
