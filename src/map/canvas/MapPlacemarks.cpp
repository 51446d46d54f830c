/*
 * Prepares the search for a tile's placemarks and turns the results into textures, markers and
 * clipped lines. The symbols of a result must be added to MapSymbols before they can be found
 * there. The texture, or null, then decides how AddPointMarker() draws a point. Lines are cut at
 * the tile's edges in geographic coordinates, and only then converted to the map's local
 * coordinates.
 */
#include "MapPlacemarks.h"

#include "GeoBoundingBox.h"
#include "MapMarkers.h"
#include "WidgetTemplates.h"

namespace plom {
namespace {

constexpr std::int32_t MAX_PLACEMARKS_PER_TILE = 1000;
constexpr float SCALE_UPDATE_SECONDS = 0.1f;
constexpr float MARKER_SIZE = 13, CENTRE_SIZE = 5, BORDER_WIDTH = 2, POINT_SCALE_MULTIPLIER = 1.75f;

// A small marker that can be tapped within TOUCH_TOLERANCE of its centre, because a larger marker would hide the pipes.
class MarkerGraphic : public ImageGraphic {
 public:
  bool IsHitAt(const Vector2& localPoint) const override {
    // The second test serves symbols that extend beyond the circle, such as the corners of a large
    // one.
    return glm::length(localPoint) <= TOUCH_TOLERANCE * POINT_SCALE_MULTIPLIER || ImageGraphic::IsHitAt(localPoint);
  }
};

// Adds the marker of a point without a symbol. Keep the children's names: MobileMapObjectHighlighter searches for them.
SceneObject& AddDiscMarker(SceneObject& parent, Colour colour) {
  auto& disc = AddRectangle(parent, "Point").Add<MarkerGraphic>();
  disc.SetTint(colour);
  disc.SetSprite(DiscSprite());
  RectOf(disc.Object()).SetSizeDelta(Vector2(MARKER_SIZE));
  // The stroke is centred on the disc's edge: with radius 6.5 and width 2, it covers the radii
  // from 5.5 to 7.5. It takes over the alpha of the colour, so that a translucent marker has no
  // opaque ring.
  AddStrokes(disc.Object(), "Border", {PointsOnArc({}, MARKER_SIZE / 2)}, BORDER_WIDTH, WHITE.WithAlpha(colour.A));
  auto& centreDisc = AddImage(disc.Object(), "Center", WHITE);
  centreDisc.SetSprite(DiscSprite());
  centreDisc.IsHittable = false;
  RectOf(centreDisc.Object()).SetSizeDelta(Vector2(CENTRE_SIZE));
  return disc.Object();
}

// The symbol must not be null, because its size in pixels becomes the marker's size before
// scaling. AddPointMarker() checks this.
SceneObject& AddSymbolMarker(SceneObject& parent, const TexturePtr& symbol) {
  auto& symbolImage = AddRectangle(parent, "Point").Add<MarkerGraphic>();
  symbolImage.SetTexture(symbol);
  RectOf(symbolImage.Object()).SetSizeDelta({symbol->Width(), symbol->Height()});
  return symbolImage.Object();
}

}  // namespace

PlacemarkSearchInBboxRequest CreateTileSearchRequest(const TileId& tile, std::vector<ObjectType> types,
                                                     std::vector<Guid> layers) {
  PlacemarkSearchInBboxRequest request;
  request.MinLatitude = tile.SouthWest().Latitude;
  request.MinLongitude = tile.SouthWest().Longitude;
  request.MaxLatitude = tile.NorthEast().Latitude;
  request.MaxLongitude = tile.NorthEast().Longitude;
  request.TypeFilter = std::move(types);
  request.Size = PlacemarkSize::Base;
  request.Layers = std::move(layers);
  request.Count = MAX_PLACEMARKS_PER_TILE;
  request.IncludeSymbols = true;
  return request;
}

TexturePtr MapSymbols::Find(const PlacemarkBaseDataViewModel& placemark) const {
  const auto symbol = _symbols.find(placemark.GISSymbol);
  return symbol == _symbols.end() ? nullptr : symbol->second;
}

TexturePtr MapSymbols::FindLineTexture(const PlacemarkBaseDataViewModel& line) {
  const TexturePtr symbol = Find(line);
  if (!symbol) return nullptr;
  // A line without a symbol has already returned, so no empty entry is stored for it. The first
  // use of a symbol adds a null entry, which is filled through this reference. Later lines with
  // the same GISSymbol share that texture.
  TexturePtr& lineTexture = _lineTextures[line.GISSymbol];
  if (!lineTexture)
    lineTexture = std::make_shared<Texture>(symbol->Pixels(), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  return lineTexture;
}

SceneObject& AddPointMarker(SceneObject& parent, const TexturePtr& symbol, Colour colour, const Vector2& position,
                            SceneObject& scalingTransform) {
  SceneObject& marker = symbol ? AddSymbolMarker(parent, symbol) : AddDiscMarker(parent, colour);
  marker.SetLocalPosition(Vector3(position, 0));
  marker.Add<ScaleController>().Initialize(SCALE_UPDATE_SECONDS, scalingTransform,
                                           ScaleController::X | ScaleController::Y, true, POINT_SCALE_MULTIPLIER);
  return marker;
}

std::vector<MapLine> ClipLineToTile(const PlacemarkBaseDataViewModel& line, const TileId& tile,
                                    const IMapPositionController& map) {
  const GeoBoundingBox tileBox(tile.SouthWest(), tile.NorthEast());
  std::vector<MapLine> linesInTile;
  for (const auto& lineGeometry : line.GetLineGeometry()) {
    GeoBoundingBox::Coordinates linePoints;
    for (const PointGeometry& point : lineGeometry->Points) linePoints.emplace_back(point.Latitude, point.Longitude);
    // A line can leave the tile and enter it again, so one geometry may give several parts. The
    // init statement of the inner loop starts a new MapLine for each part. If the points were
    // added to the previous one, a stroke would be drawn across the gap.
    for (const auto& linePart : tileBox.GetLineSegments(linePoints))
      for (linesInTile.emplace_back(); const GeoCoordinate& point : linePart)
        linesInTile.back().push_back(map.GeoToLocalCoordinates(point));
  }
  return linesInTile;
}

}  // namespace plom
