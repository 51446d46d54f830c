#include "MapMarkers.h"

#include "GeoBoundingBox.h"
#include "LineBuildUtils.h"
#include "WidgetTemplates.h"

namespace plom {
namespace {

constexpr float UPDATE_SECONDS = 0.1f;
constexpr float MARKER_SIZE = 26, CENTRE_SIZE = 5;

// The names are those that the highlighter looks for.
SceneObject& AddDisc(SceneObject& parent, Colour colour) {
  auto& disc = AddImage(parent, "Point", colour);
  disc.SetSprite(DiscSprite());
  RectOf(disc.Object()).SetSizeDelta(Vector2(MARKER_SIZE));
  AddStrokes(disc.Object(), "Border", {Arc({}, MARKER_SIZE / 2)}, 3, WHITE.WithAlpha(colour.A));
  auto& centre = AddImage(disc.Object(), "Center", WHITE);
  centre.SetSprite(DiscSprite());
  centre.IsHit = false;
  RectOf(centre.Object()).SetSizeDelta(Vector2(CENTRE_SIZE));
  return disc.Object();
}

SceneObject& AddSymbol(SceneObject& parent, const TexturePtr& symbol) {
  auto& image = AddImage(parent, "Point", WHITE, symbol);
  RectOf(image.Object()).SetSizeDelta({symbol->Width(), symbol->Height()});
  return image.Object();
}

}  // namespace

SceneObject& AddPointMarker(SceneObject& parent, const TexturePtr& symbol, Colour colour, const Vector2& place,
                            SceneObject& scalingTransform) {
  SceneObject& marker = symbol ? AddSymbol(parent, symbol) : AddDisc(parent, colour);
  marker.SetLocalPosition(Vector3(place, 0));
  marker.Add<ScaleController>().Initialize(UPDATE_SECONDS, scalingTransform, ScaleController::X | ScaleController::Y,
                                           true, POINT_SCALE_MULTIPLIER);
  return marker;
}

std::vector<MapLine> LinesInTile(const PlacemarkBaseDataViewModel& line, const TileId& tile,
                                 const IMapPositionController& map) {
  const GeoBoundingBox box(tile.SouthWest(), tile.NorthEast());
  std::vector<MapLine> lines;
  for (const auto& geometry : line.GetLineGeometry()) {
    GeoBoundingBox::Coordinates points;
    for (const PointGeometry& point : geometry->Points) points.emplace_back(point.Latitude, point.Longitude);
    for (const auto& part : box.GetLineSegments(points))
      for (lines.emplace_back(); const GeoCoordinate& point : part)
        lines.back().push_back(map.GeoToLocalCoordinates(point));
  }
  return lines;
}

TexturePtr Repeated(const TexturePtr& picture) {
  return std::make_shared<Texture>(picture->Pixels(), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

SceneObject& AddUserDot(SceneObject& parent, std::string name) {
  constexpr float DIAMETER = 28, BORDER = 3;
  const auto addDisc = [](SceneObject& below, std::string discName, Colour colour) -> SceneObject& {
    auto& disc = AddImage(below, std::move(discName), colour);
    disc.SetSprite(DiscSprite());
    disc.IsHit = false;
    return disc.Object();
  };
  SceneObject& dot = addDisc(parent, std::move(name), WHITE);
  RectOf(dot).SetSizeDelta(Vector2(DIAMETER));
  RectOf(addDisc(dot, "Inside", MARK_BLUE)).Stretch(BORDER, BORDER, BORDER, BORDER);
  return dot;
}

MeshGraphic& AddStrokes(SceneObject& parent, std::string name, const std::vector<MapLine>& strokes, float width,
                        Colour colour) {
  auto& picture = AddRectangle(parent, std::move(name)).Add<MeshGraphic>();
  picture.IsHit = false;
  picture.SetTint(colour);
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const MapLine& stroke : strokes) {
    LineBuildUtils::Points points;
    for (const Vector2& point : stroke) points.emplace_back(point, 0);
    const auto triangles =
        LineBuildUtils::CreateLineTriangles(points.size(), static_cast<std::uint32_t>(indices.size()));
    for (const Vector3& corner : LineBuildUtils::CreateLineVertices(points, FORWARD, width / 2))
      vertices.push_back({corner, {}, WHITE});
    indices.insert(indices.end(), triangles.begin(), triangles.end());
  }
  picture.SetTriangles(std::move(vertices), std::move(indices));
  return picture;
}

MapLine Arc(const Vector2& middle, float radius, float fromDegrees, float toDegrees) {
  constexpr float DEGREES_A_STEP = 7.5f;
  const int steps = std::max(1, static_cast<int>(std::ceil(std::abs(toDegrees - fromDegrees) / DEGREES_A_STEP)));
  MapLine arc;
  for (int i = 0; i <= steps; ++i) {
    const float angle =
        glm::radians(glm::mix(fromDegrees, toDegrees, static_cast<float>(i) / static_cast<float>(steps)));
    arc.push_back(middle + radius * Vector2(std::cos(angle), std::sin(angle)));
  }
  return arc;
}

}  // namespace plom
