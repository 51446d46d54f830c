#include "MapPlacemarks.h"

#include "GeoBoundingBox.h"
#include "MapMarkers.h"
#include "WidgetTemplates.h"

namespace plom {
namespace {

constexpr std::int32_t MAX_PLACEMARKS_PER_TILE = 1000;
constexpr float UPDATE_SECONDS = 0.1f;
constexpr float MARKER_SIZE = 13, CENTRE_SIZE = 5, BORDER = 2, POINT_SCALE_MULTIPLIER = 1.75f;

// A small marker that can be tapped within TOUCH_TOLERANCE of its centre. A larger one would hide the pipes.
class Marker : public ImageGraphic {
 public:
  bool Hits(const Vector2& localPoint) const override {
    return glm::length(localPoint) <= TOUCH_TOLERANCE * POINT_SCALE_MULTIPLIER || ImageGraphic::Hits(localPoint);
  }
};

// Adds the marker of a point without a symbol. Keep the children's names: MobileMapObjectHighlighter searches for them.
SceneObject& AddDisc(SceneObject& parent, Colour colour) {
  auto& disc = AddRectangle(parent, "Point").Add<Marker>();
  disc.SetTint(colour);
  disc.SetSprite(DiscSprite());
  RectOf(disc.Object()).SetSizeDelta(Vector2(MARKER_SIZE));
  AddStrokes(disc.Object(), "Border", {Arc({}, MARKER_SIZE / 2)}, BORDER, WHITE.WithAlpha(colour.A));
  auto& centre = AddImage(disc.Object(), "Center", WHITE);
  centre.SetSprite(DiscSprite());
  centre.IsHittable = false;
  RectOf(centre.Object()).SetSizeDelta(Vector2(CENTRE_SIZE));
  return disc.Object();
}

SceneObject& AddSymbol(SceneObject& parent, const TexturePtr& symbol) {
  auto& image = AddRectangle(parent, "Point").Add<Marker>();
  image.SetTexture(symbol);
  RectOf(image.Object()).SetSizeDelta({symbol->Width(), symbol->Height()});
  return image.Object();
}

}  // namespace

PlacemarkSearchInBboxRequest SearchInTile(const TileId& tile, std::vector<ObjectType> types, std::vector<Guid> layers) {
  PlacemarkSearchInBboxRequest search;
  search.MinLatitude = tile.SouthWest().Latitude;
  search.MinLongitude = tile.SouthWest().Longitude;
  search.MaxLatitude = tile.NorthEast().Latitude;
  search.MaxLongitude = tile.NorthEast().Longitude;
  search.TypeFilter = std::move(types);
  search.Size = PlacemarkSize::Base;
  search.Layers = std::move(layers);
  search.Count = MAX_PLACEMARKS_PER_TILE;
  search.IncludeSymbols = true;
  return search;
}

TexturePtr MapSymbols::Find(const PlacemarkBaseDataViewModel& placemark) const {
  const auto picture = _symbols.find(placemark.GISSymbol);
  return picture == _symbols.end() ? nullptr : picture->second;
}

TexturePtr MapSymbols::FindLineTexture(const PlacemarkBaseDataViewModel& line) {
  const TexturePtr symbol = Find(line);
  if (!symbol) return nullptr;
  TexturePtr& band = _lineTextures[line.GISSymbol];
  if (!band) band = std::make_shared<Texture>(symbol->Pixels(), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  return band;
}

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

}  // namespace plom
