/*
 * Tests coordinates, conversions to metres, tiles and map projections against results of
 * GeographicLib, numbers worked out by hand, and conversions there and back. The tolerances follow
 * the formula under test: a millimetre or less where positions on the ellipsoid are converted, but
 * a metre where a flat projection only approximates the ground near its origin.
 */
#include <gtest/gtest.h>
#include <GeographicLib/Geocentric.hpp>
#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/LocalCartesian.hpp>

#include "GeoCoordinate.h"
#include "GpsUtils.h"
#include "Mercator.h"
#include "TileId.h"
#include "Vector2d.h"

namespace plom {
namespace {

TEST(GeoCoordinate, ThrowsForDegreesOutOfRange) {
  EXPECT_NO_THROW(GeoCoordinate(90, -180));
  EXPECT_THROW(GeoCoordinate(90.0000001, 0), std::out_of_range);
  EXPECT_THROW(GeoCoordinate(0, 180.5), std::out_of_range);
  // NaN is neither below nor above a limit, so two such comparisons alone would let it through.
  EXPECT_THROW(GeoCoordinate(std::nan(""), 0), std::out_of_range);
}

TEST(GeoCoordinate, ComparesWithTolerance) {
  const GeoCoordinate coordinate(10, 20);
  // A missing altitude equals an altitude of 0. Latitudes count as equal if they differ by 5e-8
  // degrees, but not by 2e-7.
  EXPECT_EQ(coordinate, GeoCoordinate(10.00000005, 20, 0));
  EXPECT_FALSE(coordinate == GeoCoordinate(10.0000002, 20));
  EXPECT_FALSE(coordinate == GeoCoordinate(10, 20, 5));
}

TEST(GeoCoordinate, FormatsAsText) {
  EXPECT_EQ(ToText(GeoCoordinate(45.5, -73.25, 12.5)), "45.5,-73.25,12.5");
  EXPECT_EQ(ToText(Vector2d{1.23456789, -2}), "1.23457,-2.00000");
}

TEST(GeoCoordinate, WrapsLongitudeInSums) {
  // The longitudes add up to 190, which becomes -170. The latitudes add up to 100, for which 80 is
  // expected.
  EXPECT_EQ(GeoCoordinate(80, 170) + GeoCoordinate(20, 20), GeoCoordinate(80, -170));
  EXPECT_EQ(GeoCoordinate(-80, -170) - GeoCoordinate(20, 20), GeoCoordinate(-80, 170));
  EXPECT_EQ(GeoCoordinate(0, 180) + GeoCoordinate(0, 180), GeoCoordinate(0, 0));
  EXPECT_FALSE((GeoCoordinate(10, 20) + GeoCoordinate(1, 1, 7)).HasAltitude);
}

TEST(GeoCoordinate, DistanceIsExactToMillimetre) {
  constexpr double FOUR_CENTIMETRES = 0.04 / 111189.57696;  // degrees
  for (double latitude = -89; latitude <= 89; latitude += 0.1) {
    // A formula that takes the arc cosine of a value near 1 would lose such short distances to
    // rounding, so equal points must give exactly 0 and close ones their few centimetres.
    EXPECT_EQ(GeoCoordinate::Distance({latitude, 7}, {latitude, 7}), 0) << latitude;
    EXPECT_NEAR(GeoCoordinate::Distance({latitude, 7}, {latitude + FOUR_CENTIMETRES, 7}), 0.04, 1e-6) << latitude;
  }
  EXPECT_NEAR(GeoCoordinate::Distance({0, 0}, {0, 180}), 180 * 111189.57696, 1e-3);
  EXPECT_NEAR(GeoCoordinate::Distance({0, 0}, {0, 1}), 111189.57696, 1e-5);
}

TEST(GpsUtils, EnuMatchesGeographicLib) {
  // The reference gets the same axis and flattening, so that differences do not come from another
  // ellipsoid.
  const GeographicLib::Geocentric ellipsoid(GpsUtils::SEMIMAJOR_AXIS, GpsUtils::F);
  for (const double latitude : {-89.0, -33.9, 0.0, 48.2, 51.5, 78.0})
    for (const double longitude : {-179.0, -0.12, 16.4, 151.2}) {
      const GeographicLib::LocalCartesian localFrame(latitude, longitude, 120, ellipsoid);
      double east, north, up;
      localFrame.Forward(latitude + 0.001, longitude - 0.002, 95, east, north, up);
      const Enu enu = GpsUtils::GeodeticToEnu(latitude + 0.001, longitude - 0.002, 95, latitude, longitude, 120);
      EXPECT_NEAR(enu.East, east, 1e-4);
      EXPECT_NEAR(enu.North, north, 1e-4);
      EXPECT_NEAR(enu.Up, up, 1e-4);
      const Geodetic convertedBack = GpsUtils::EnuToGeodetic(enu, latitude, longitude, 120);
      EXPECT_NEAR(convertedBack.Latitude, latitude + 0.001, 1e-9);
      EXPECT_NEAR(convertedBack.Longitude, longitude - 0.002, 1e-9);
      EXPECT_NEAR(convertedBack.Height, 95, 1e-3);
    }
}

// Also tests the drop by the earth's curvature, and the distance between two coordinates.
TEST(GpsUtils, ConvertsMetresToDegrees) {
  // The metres per degree differ between the two latitudes: 111111 at 39.9, but 111319.5 at 40.
  EXPECT_NEAR(GpsUtils::ConvertMetersToGeodetic(111111, 0, 0, 39.9).Latitude, 1, 1e-12);
  EXPECT_NEAR(GpsUtils::ConvertMetersToGeodetic(111319.5, 0, 0, 40).Latitude, 1, 1e-12);
  // The square of the distance, divided by twice the Earth's radius, is 1000000 / 12756274 =
  // 0.0784.
  EXPECT_NEAR(*GeoUtils::CurvatureDrop(1000), 0.0784, 1e-4);
  EXPECT_FALSE(GeoUtils::CurvatureDrop(6378138));
  const GeographicLib::Geodesic& geodesic = GeographicLib::Geodesic::WGS84();
  double expectedMetres;
  geodesic.Inverse(51.5, -0.12, 51.5005, -0.1195, expectedMetres);
  EXPECT_NEAR(GeoUtils::GetDistanceBetweenTwoCoordinates(51.5, -0.12, 51.5005, -0.1195), expectedMetres, 0.2);
}

TEST(TileId, FindsTilesByCoordinate) {
  const TileId worldTile(0, 0, 0);
  EXPECT_DOUBLE_EQ(worldTile.NorthEast().Latitude, 85.05113220214844);
  EXPECT_EQ(ToText(TileId(9372, 12535, 15)), "15-9372-12535");
  const TileId londonTile = TileId::CoordinateToTileId({51.5, -0.12}, 15);
  EXPECT_EQ(londonTile, TileId(16373, 10897, 15));
  EXPECT_TRUE(londonTile.Contains({51.5, -0.12}));
  // The box starts exactly at the tile's east side, so they share only an edge.
  EXPECT_TRUE(londonTile.Overlaps({{51.5, londonTile.NorthEast().Longitude}, {51.6, 1}}));
  EXPECT_NEAR(TileId::CoordinateToTileId({0.0001, 0.0001}, 17).Size(), 305.75, 0.01);
  EXPECT_EQ(TileId::CoordinateToTileId({0, 180}, 3), TileId(0, 4, 3));  // the column wraps round
  EXPECT_EQ(TileId(-1, 4, 3), TileId(7, 4, 3));
  const GeoBoundingBox pacificBox({-1, 179}, {1, -179});
  // At zoom 3, columns 7 and 0 meet at the antimeridian, while column 4 starts at longitude 0.
  EXPECT_TRUE(TileId(0, 4, 3).Overlaps(pacificBox) && TileId(7, 4, 3).Overlaps(pacificBox));
  EXPECT_FALSE(TileId(4, 4, 3).Overlaps(pacificBox));
  EXPECT_THROW(TileId::CoordinateToTileId({-86, 0}, 3), std::out_of_range);
}

TEST(Mercator, ConvertsCoordinatesToMapAndBack) {
  const TileId originTile = TileId::CoordinateToTileId({51.5, -0.12}, 17);
  // With the tile's own size in metres as its scene size, one scene unit is one metre, so that
  // positions can be compared with the metres east and north below.
  const MercatorCalculator mercatorCalculator(originTile, static_cast<float>(originTile.Size()));
  const GeoCoordinate coordinate(51.5007, -0.1246);
  const glm::vec2 scenePosition = mercatorCalculator.GeoToMapCoordinates(coordinate);
  const GeoCoordinate convertedBack = mercatorCalculator.MapToGeoCoordinates({scenePosition.x, 0, scenePosition.y});
  EXPECT_NEAR(convertedBack.Latitude, coordinate.Latitude, 1e-7);
  EXPECT_NEAR(convertedBack.Longitude, coordinate.Longitude, 1e-7);
  const Enu enu = GpsUtils::GeodeticToEnu(coordinate.Latitude, coordinate.Longitude, 0, originTile.Center().Latitude,
                                          originTile.Center().Longitude, 0);
  EXPECT_NEAR(scenePosition.x, enu.East, 1);
  EXPECT_NEAR(scenePosition.y, enu.North, 1);

  const MercatorProjection imageProjection(51.5, -0.12, 640, 480, 15);
  EXPECT_EQ(MercatorProjection(0, 0, 256, 256, 0).ProjectLocation(0, 0), glm::dvec2(128, 128));
  // The centre's offset is exactly 0 before it is scaled, so this comparison needs no tolerance.
  EXPECT_EQ(imageProjection.GetPoint(51.5, -0.12), glm::dvec2(320, 240));
  // Row 50 is 190 pixels above the centre row 240, so the latitude is greater than 51.5.
  EXPECT_NEAR(imageProjection.GetLocation(100, 50).Latitude, 51.50497, 1e-3);
}

}  // namespace
}  // namespace plom
