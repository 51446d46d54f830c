// One tile of the web-Mercator tiling of online maps: column x from the west, row y from the north, 2^zoom of each.
#pragma once

#include <compare>
#include <string>

#include "GeoBoundingBox.h"
#include "GeoCoordinate.h"

namespace plom {

class TileId {
 public:
  TileId() : TileId(0, 0, 0) {}
  // Columns go round the Earth; beyond the rows it is an std::out_of_range.
  TileId(int x, int y, int zoom);
  static TileId CoordinateToTileId(const GeoCoordinate& coordinate, int zoom);

  static float TileXToLongitude(int x, int zoom);
  static float TileYToLatitude(int y, int zoom);

  int X() const { return _x; }
  int Y() const { return _y; }
  int Zoom() const { return _zoom; }
  // Corners carry single-precision rounding, about 1e-5 degrees.
  const GeoCoordinate& SouthWest() const { return _southWest; }
  const GeoCoordinate& NorthEast() const { return _northEast; }
  const GeoCoordinate& Center() const { return _center; }
  double Size() const;  // metres from west to east at the centre

  bool Contains(const GeoCoordinate& point) const;
  bool Overlaps(const GeoBoundingBox& box) const;  // touching counts

  bool operator==(const TileId& other) const { return _zoom == other._zoom && _x == other._x && _y == other._y; }

 private:
  int _zoom, _x, _y;
  GeoCoordinate _southWest, _northEast, _center;
};

std::string ToText(const TileId& tile);  // "zoom-x-y"

}  // namespace plom

template <>
struct std::hash<plom::TileId> {
  std::size_t operator()(const plom::TileId& tile) const noexcept {
    return ((std::size_t(tile.Zoom()) * 397) ^ std::size_t(tile.X())) * 397 ^ std::size_t(tile.Y());
  }
};
