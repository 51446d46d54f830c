// A tile of online maps in web-Mercator projection. x is the column from the west, y the row from the north. There are
// 2^zoom columns and rows.
#pragma once

#include <compare>
#include <string>

#include "GeoBoundingBox.h"
#include "GeoCoordinate.h"

namespace plom {

class TileId {
 public:
  TileId() : TileId(0, 0, 0) {}
  // Columns out of range wrap round the Earth. Rows out of range throw std::out_of_range.
  TileId(int x, int y, int zoom);
  static TileId CoordinateToTileId(const GeoCoordinate& coordinate, int zoom);

  static float TileXToLongitude(int x, int zoom);
  static float TileYToLatitude(int y, int zoom);

  int X() const { return _x; }
  int Y() const { return _y; }
  int Zoom() const { return _zoom; }
  // The corners' latitudes and longitudes are rounded to single precision, about 1e-5 degrees.
  const GeoCoordinate& SouthWest() const { return _southWest; }
  const GeoCoordinate& NorthEast() const { return _northEast; }
  const GeoCoordinate& Center() const { return _center; }
  double Size() const;  // width in metres at the centre's latitude

  bool Contains(const GeoCoordinate& point) const;
  bool Overlaps(const GeoBoundingBox& box) const;  // also true if tile and box only touch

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
