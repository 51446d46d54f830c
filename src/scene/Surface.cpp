/*
 * Builds a square ground tile as a mesh and tells how high the ground is at a point. Initialize()
 * has to run first, because it sets the size, the materials and the renderer that the rest uses.
 * SetHeights() only stores the relief; ElevateMesh() and FlattenMesh() then rebuild the mesh with
 * or without it. The grid of heights and the grid of the mesh may differ in size, because the
 * heights are sampled at each vertex.
 */
#include "Surface.h"

#include "Constants.h"
#include "CustomRayCast.h"
#include "EngineLog.h"
#include "Renderer.h"

namespace plom {

MaterialPtr CreateGroundMaterial() {
  constexpr int TEXTURE_PIXELS = 64, LINE_PIXELS = 2;
  constexpr Colour GROUND_COLOUR{0.5f, 0.52f, 0.55f, 1};
  Image image(TEXTURE_PIXELS, TEXTURE_PIXELS, GROUND_COLOUR);
  // Draws lines along two edges only; repeating the texture closes the squares. At one repeat per
  // metre, 2 of 64 pixels make a line about 3 cm wide.
  for (int i = 0; i < TEXTURE_PIXELS; ++i)
    for (int lineOffset = 0; lineOffset < LINE_PIXELS; ++lineOffset) {
      image.SetPixel(i, lineOffset, WHITE);
      image.SetPixel(lineOffset, i, WHITE);
    }
  auto groundMaterial = std::make_shared<Material>("Standard");
  // The ground stays invisible until ChangeSurfaceGridMode() sets another colour.
  groundMaterial->SetMainColour(TRANSPARENT);
  groundMaterial->SetRenderQueue(QUEUE_TRANSPARENT - 100);
  groundMaterial->SetMainTexture(
      std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat));
  return groundMaterial;
}

void Surface::Initialize(float sideMetres, SurfaceMaterials materials, int meshGridSize) {
  Object().SetLayer(LayerByName("Ignore Raycast"));
  _materials = std::move(materials);
  _sideLength = sideMetres;
  _meshVerticesPerSide = meshGridSize;
  // Rounding gives whole repeats, so the pattern ends with a full square at the tile's edge: 152.7
  // m gives 153 repeats.
  _materials.Default->SetTextureScale("_MainTex", Vector2(std::round(sideMetres)));  // one line every metre
  Object().GetOrAdd<MeshRenderer>().SetSharedMaterial(_materials.Default);
  Object().GetOrAdd<MeshCollider>();
  BuildMesh();
}

void Surface::SetHeights(std::vector<float> heights, int gridSize) {
  // The first test also keeps negative sizes away from the casts, which would turn them into huge
  // numbers.
  if (gridSize < 2 || heights.size() != static_cast<std::size_t>(gridSize) * static_cast<std::size_t>(gridSize))
    throw std::invalid_argument("The heights of a terrain tile do not form a square grid.");
  // If the tile is already elevated, FindSurfacePoint() uses the new heights at once, but the mesh
  // keeps its old shape until it is rebuilt.
  _heights = std::move(heights);
  _heightsPerSide = gridSize;
}

void Surface::BuildMesh() {
  // There is one cell fewer than vertices: 100 m with 11 vertices gives cells of 10 m. At least
  // two vertices per side are required, because one would mean a division by zero.
  const float cellSize = _sideLength / static_cast<float>(_meshVerticesPerSide - 1);
  const auto verticesPerSide = static_cast<std::uint32_t>(_meshVerticesPerSide);
  MeshData mesh;
  for (int row = 0; row < _meshVerticesPerSide; ++row)
    for (int column = 0; column < _meshVerticesPerSide; ++column) {
      Vector3 vertex =
          NorthWestCorner() + Vector3(cellSize * static_cast<float>(column), 0, -cellSize * static_cast<float>(row));
      if (_isElevated)
        vertex.y = CustomRayCast::GetHeightAtPoint(vertex, NorthWestCorner(), _heights, _sideLength, _heightsPerSide);
      mesh.Positions.push_back(vertex);
      // The tile's centre is its local origin, so x from -side/2 to side/2 becomes 0 to 1.
      mesh.Uv0.emplace_back(vertex.x / _sideLength + 0.5f, vertex.z / _sideLength + 0.5f, 0, 0);
    }
  for (std::uint32_t row = 0; row + 1 < verticesPerSide; ++row)
    for (std::uint32_t column = 0; column + 1 < verticesPerSide; ++column) {
      const std::uint32_t n = row * verticesPerSide + column;
      // Both triangles of a cell have the same winding, so they face the same way. In a grid of 3
      // by 3 vertices, the first cell gets 0, 1, 3 and 3, 1, 4.
      mesh.Indices().insert(mesh.Indices().end(),
                            {n, n + 1, n + verticesPerSide, n + verticesPerSide, n + 1, n + verticesPerSide + 1});
    }
  mesh.RecalculateNormals();
  Object().Get<MeshRenderer>()->SetSharedMesh(std::make_shared<Mesh>(std::move(mesh)));
}

void Surface::ElevateMesh() {
  if (_heights.empty()) return WriteLog(LogKind::Warning, "Unable to elevate mesh. Heights are not set for tile.");
  _isElevated = true;
  BuildMesh();
}

void Surface::FlattenMesh() {
  _isElevated = false;
  BuildMesh();
}

// Returns the height relative to the tile, even while the mesh is flat. Points on the edge still
// belong to the tile, and a tile without heights counts as level.
std::optional<float> Surface::FindReliefHeight(const Vector3& worldPoint) const {
  const Vector3 localPoint = Object().ToLocal(worldPoint);
  if (std::abs(localPoint.x) > _sideLength / 2 || std::abs(localPoint.z) > _sideLength / 2) return std::nullopt;
  return _heights.empty()
             ? 0
             : CustomRayCast::GetHeightAtPoint(localPoint, NorthWestCorner(), _heights, _sideLength, _heightsPerSide);
}

std::optional<Vector3> Surface::FindSurfacePoint(const Vector3& worldPoint) const {
  const std::optional<float> reliefHeight = FindReliefHeight(worldPoint);
  if (!reliefHeight) return std::nullopt;
  // With the tile at y = 120 and a relief of 7, the result is 127 when elevated and 120 when flat.
  return Vector3(worldPoint.x, Object().Position().y + (_isElevated ? *reliefHeight : 0), worldPoint.z);
}

Vector3 Surface::GetSurfacePoint(const Vector3& worldPoint) const {
  return FindSurfacePoint(worldPoint).value_or(Constants::OUT_OF_BOUNDS_POINT);
}

void Surface::ChangeSurfaceGridMode(SurfaceGridMode mode) {
  if (mode == SurfaceGridMode::Radius) _materials.Default->SetShader("Custom/Radius Clipping");
  if (mode == SurfaceGridMode::Visible) _materials.Default->SetShader("Standard");
  // None changes just the colour and leaves the shader as it was.
  _materials.Default->SetMainColour(mode == SurfaceGridMode::None ? TRANSPARENT : WHITE);
  const bool usesDefaultMaterial = mode != SurfaceGridMode::RadiusWithoutGlobalTransparency;
  Object().Get<MeshRenderer>()->SetSharedMaterial(usesDefaultMaterial ? _materials.Default : _materials.RadiusClipping);
}

bool Surface::RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const {
  return CastRay(*Object().Get<MeshCollider>(), ray, maximumMetres, hit);
}

bool Surface::RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const {
  // Passes the height of a point above the ground, negative below it and nullopt outside the tile.
  // This uses the stored heights, so the result does not depend on how coarse the mesh is.
  const auto groundPoint = CustomRayCast::FindGround(ray, maximumMetres, [&](const Vector3& point) {
    const auto ground = FindSurfacePoint(point);
    return ground ? std::optional(point.y - ground->y) : std::nullopt;
  });
  // A miss gives (0, 0, 0), which could also be a real point, so callers must check the returned
  // bool.
  hit = groundPoint.value_or(Vector3(0));
  return groundPoint.has_value();
}

}  // namespace plom
