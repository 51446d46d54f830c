/*
 * Converts between coordinates and the rows and columns of the tiling, and tests what lies in a
 * tile. The constructor wraps the column before it computes the corners from it, so that their
 * longitudes stay between -180 and 180.
 */
#include "TileId.h"

#include <numbers>

#include "Mercator.h"

namespace plom {

namespace {

// The % operator keeps the sign, hence the addition: at zoom 3, column -1 gives -1 + 8 = 7, and
// column 8 gives 0.
int WrapColumn(int x, int zoom) {
  const int columnCount = 1 << zoom;
  return (x % columnCount + columnCount) % columnCount;
}

}  // namespace

TileId::TileId(int x, int y, int zoom)
    : _zoom(zoom),
      _x(WrapColumn(x, zoom)),
      _y(y),
      _southWest(TileYToLatitude(y + 1, zoom), TileXToLongitude(_x, zoom)),
      _northEast(TileYToLatitude(y, zoom), TileXToLongitude(_x + 1, zoom)),
      _center((_northEast.Latitude + _southWest.Latitude) / 2, (_northEast.Longitude + _southWest.Longitude) / 2) {
  if (y < 0 || y >= std::exp2(zoom)) throw std::out_of_range("The map's tiling has no such row");
}

float TileId::TileXToLongitude(int x, int zoom) { return static_cast<float>(x / std::exp2(zoom) * 360 - 180); }

float TileId::TileYToLatitude(int y, int zoom) {
  constexpr double PI = std::numbers::pi;
  return static_cast<float>(std::atan(std::sinh(PI * (1 - 2 * y / std::exp2(zoom)))) * 180 / PI);
}

TileId TileId::CoordinateToTileId(const GeoCoordinate& coordinate, int zoom) {
  const double phi = coordinate.Latitude * std::numbers::pi / 180;
  const double tilesPerRow = std::exp2(zoom);
  const double x = std::floor((coordinate.Longitude + 180) / 360 * tilesPerRow);
  const double y = std::floor(tilesPerRow * (1 - std::log(std::tan(phi) + 1 / std::cos(phi)) / std::numbers::pi) / 2);
  // Checked before the cast, since an infinite row has no int value. The negated comparison also
  // catches NaN. Latitude -86 at zoom 3 gives row 8, which passes here and is refused by the
  // constructor.
  if (!(std::abs(y) <= tilesPerRow)) throw std::out_of_range("Latitude lies beyond the map's tiling");
  return {static_cast<int>(x), static_cast<int>(y), zoom};
}

double TileId::Size() const {
  return std::cos(_center.Latitude * std::numbers::pi / 180) * EQUATORIAL_CIRCUMFERENCE_IN_METERS / std::exp2(_zoom);
}

bool TileId::Contains(const GeoCoordinate& point) const {
  return _southWest.Latitude <= point.Latitude && point.Latitude <= _northEast.Latitude &&
         _southWest.Longitude <= point.Longitude && point.Longitude <= _northEast.Longitude;
}

bool TileId::Overlaps(const GeoBoundingBox& box) const {
  const bool boxStartsBeforeTileEnd = box.Min().Longitude <= _northEast.Longitude;
  const bool boxEndsAfterTileStart = box.Max().Longitude >= _southWest.Longitude;
  // A box from longitude 179 to -179 consists of two ranges, one on each side of the antimeridian,
  // so one true comparison is enough.
  return (box.DoesIntersectAntimeridian() ? boxStartsBeforeTileEnd || boxEndsAfterTileStart
                                          : boxStartsBeforeTileEnd && boxEndsAfterTileStart) &&
         box.Max().Latitude >= _southWest.Latitude && box.Min().Latitude <= _northEast.Latitude;
}

std::string ToText(const TileId& tile) {
  return std::to_string(tile.Zoom()) + "-" + std::to_string(tile.X()) + "-" + std::to_string(tile.Y());
}

}  // namespace plom
