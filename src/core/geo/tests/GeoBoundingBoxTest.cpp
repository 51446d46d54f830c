#include <gtest/gtest.h>

#include <ctime>

#include "GeoBoundingBox.h"

namespace plom {
namespace {

using Coordinates = GeoBoundingBox::Coordinates;
const GeoBoundingBox BOX({0, 0}, {10, 10});

double AreaOf(const Coordinates& polygon) {
  double doubledArea = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const GeoCoordinate& a = polygon[i];
    const GeoCoordinate& b = polygon[(i + 1) % polygon.size()];
    doubledArea += a.Longitude * b.Latitude - b.Longitude * a.Latitude;
  }
  return std::abs(doubledArea) / 2;
}

double AreaOf(const std::vector<Coordinates>& polygons) {
  double area = 0;
  for (const auto& polygon : polygons) area += AreaOf(polygon);
  return area;
}

TEST(GeoBoundingBox, RejectsWrongCornersAndFindsPointsInside) {
  try {
    GeoBoundingBox({10, 0}, {5, 10});
    ADD_FAILURE() << "corners in the wrong order were accepted";
  } catch (const std::invalid_argument& error) {
    EXPECT_STREQ(error.what(), "Min Latitude should be less then max Latitude, minLat 10, maxLat 5");
  }
  const GeoBoundingBox pacific({-10, 170}, {10, -170});
  EXPECT_TRUE(pacific.Contains({0, 175}) && pacific.Contains({0, -175}));
  EXPECT_FALSE(pacific.Contains({0, 0}));
  EXPECT_TRUE(BOX.Contains({10, 10}));
  const auto around = GeoBoundingBox::BBoxFromCoordinate({0, 0}, 1000);
  EXPECT_NEAR(around.SouthWest().Latitude, -0.008983152841195214, 1e-15);
  EXPECT_NEAR(GeoBoundingBox::WGS84EarthRadius(0), 6378137, 1e-6);
}

TEST(GeoBoundingBox, ClipsLines) {
  struct Case {
    const char* Name;
    Coordinates Line;
    std::vector<Coordinates> Pieces;
  };
  const std::vector<Case> cases{
      {"inside", {{1, 1}, {9, 9}}, {{{1, 1}, {9, 9}}}},
      {"outside", {{20, 1}, {20, 9}}, {}},
      {"one point", {{5, 5}}, {{{5, 5}}}},
      {"out and back", {{5, 5}, {5, 15}, {6, 15}, {6, 5}}, {{{5, 5}, {5, 10}}, {{6, 10}, {6, 5}}}},
      {"across to the west", {{5, 15}, {5, -5}}, {{{5, 10}, {5, 0}}}},
      {"across to the east", {{5, -5}, {5, 15}}, {{{5, 0}, {5, 10}}}},
      {"across from corner to corner", {{15, 15}, {-5, -5}}, {{{10, 10}, {0, 0}}}},
      {"past a corner", {{15, 5}, {5, 15}}, {}},
      {"from a vertex on one side through the opposite one", {{5, 0}, {5, 15}}, {{{5, 0}, {5, 10}}}},
      {"out from a vertex on the side", {{5, 5}, {5, 10}, {5, 15}}, {{{5, 5}, {5, 10}, {5, 10}}}},
  };
  for (const auto& [name, line, pieces] : cases) EXPECT_EQ(BOX.GetLineSegments(line), pieces) << name;
  const auto sloping = BOX.GetLineSegments({{5, 5, 2}, {5, 15, 4}});
  EXPECT_NEAR(sloping.at(0).back().Altitude, 3, 1e-9);
}

// Clipping at longitude 180 gives the same as at longitude 10.
TEST(GeoBoundingBox, ClipsAcrossAntimeridian) {
  const auto coordinateAt = [](double meridian, double latitude, double east) {
    return GeoCoordinate(latitude, std::remainder(meridian + east, 360));
  };
  const auto clipped = [&](double meridian) {
    const auto box = GeoBoundingBox::BBoxFromCoordinate(coordinateAt(meridian, 0, 0.001), 1000);
    auto pieces = box.GetLineSegments({coordinateAt(meridian, 0.001, -0.02), coordinateAt(meridian, 0.001, 0.02)});
    for (auto& ring :
         box.GetPolygonSegments({coordinateAt(meridian, -0.005, -0.02), coordinateAt(meridian, 0.005, -0.02),
                                 coordinateAt(meridian, 0.005, 0.004), coordinateAt(meridian, -0.005, 0.004)}))
      pieces.push_back(std::move(ring));
    std::vector<std::pair<double, double>> points;
    for (const Coordinates& piece : pieces)
      for (const GeoCoordinate& point : piece)
        points.emplace_back(point.Latitude, std::remainder(point.Longitude - meridian, 360));
    return points;
  };
  const auto expected = clipped(10), atAntimeridian = clipped(180);
  ASSERT_EQ(expected.size(), 6u);
  ASSERT_EQ(atAntimeridian.size(), expected.size());
  for (std::size_t i = 0; i < atAntimeridian.size(); ++i) {
    EXPECT_NEAR(atAntimeridian[i].first, expected[i].first, 1e-9);
    EXPECT_NEAR(atAntimeridian[i].second, expected[i].second, 1e-9);
  }
}

// The polygon is a comb whose teeth cross a side of the box, like a long shoreline. Each tooth must be one part.
TEST(GeoBoundingBox, ClipsPolygonWithThousandsOfIntersections) {
  constexpr int TEETH = 2500;
  Coordinates comb{{20, 10}, {20, 0}};
  for (int i = 0; i < TEETH; ++i) {
    const double west = 0.002 + i * 0.004;
    comb.insert(comb.end(), {{12, west - 0.001}, {9, west}, {12, west + 0.001}});
  }
  const std::clock_t start = std::clock();
  const auto parts = BOX.GetPolygonSegments(comb);
  EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, 1);
  EXPECT_EQ(parts.size(), static_cast<std::size_t>(TEETH));
  EXPECT_NEAR(AreaOf(parts), TEETH * 0.002 / 3 / 2, 1e-6);
}

TEST(GeoBoundingBox, ClipsPolygonsOfBothOrientations) {
  struct Case {
    const char* Name;
    Coordinates Polygon;
    std::size_t Parts;
    double Area;
  };
  const std::vector<Case> cases{
      {"over one side", {{-5, 5}, {15, 5}, {15, 15}, {-5, 15}}, 1, 50},
      {"over one corner", {{5, 5}, {15, 5}, {15, 15}, {5, 15}}, 1, 25},
      {"inside", {{1, 1}, {5, 1}, {5, 5}}, 1, 8},
      {"around the box", {{-5, -5}, {15, -5}, {15, 15}, {-5, 15}}, 1, 100},
      {"apart", {{20, 20}, {30, 20}, {30, 30}}, 0, 0},
      {"two arms", {{2, 5}, {2, 15}, {8, 15}, {8, 5}, {6, 5}, {6, 12}, {4, 12}, {4, 5}}, 2, 20},
      {"through two corners", {{-5, -5}, {15, 15}, {15, -5}}, 1, 50},
      {"around the box, along a corner", {{20, -20}, {-20, 20}, {40, 40}}, 1, 100},
      {"a vertex a hair beyond a side", {{5, -5e-9}, {2, 8}, {8, 8}}, 1, 24},
      {"vertices on the sides", {{0, 5}, {10, 5}, {10, 15}, {0, 15}}, 1, 50},
      {"a vertex on a side, written twice", {{5, 15}, {5, 10}, {5, 10}, {9, 5}}, 1, 5},
      {"the box itself", {{0, 0}, {10, 0}, {10, 10}, {0, 10}}, 1, 100},
  };
  for (const auto& [name, polygon, parts, area] : cases) {
    const Coordinates reversed(polygon.rbegin(), polygon.rend());
    for (const auto& direction : {polygon, reversed}) {
      const auto clipped = BOX.GetPolygonSegments(direction);
      EXPECT_EQ(clipped.size(), parts) << name;
      EXPECT_NEAR(AreaOf(clipped), area, 1e-6) << name;
    }
  }
  // An outline that intersects itself, as one drawn by hand may do, is also clipped to the box.
  for (const auto& part : BOX.GetPolygonSegments({{6, -2}, {12, -4}, {-5, 12}, {12, 13}}))
    for (const GeoCoordinate& vertex : part) EXPECT_TRUE(BOX.Contains(vertex)) << ToText(vertex);

  // This polygon is two centimetres wide and lies on a side of the box. Only its inner half must be returned.
  constexpr double SOUTH = 35.000407855, WEST_SIDE = 139, CENTIMETRE = 1e-7;
  const auto sliver = GeoBoundingBox({35, WEST_SIDE}, {35.001, 139.001})
                          .GetPolygonSegments({{SOUTH, WEST_SIDE - CENTIMETRE},
                                               {SOUTH + CENTIMETRE, WEST_SIDE - CENTIMETRE},
                                               {SOUTH + CENTIMETRE, WEST_SIDE + CENTIMETRE},
                                               {SOUTH, WEST_SIDE + CENTIMETRE}});
  ASSERT_EQ(sliver.size(), 1u);
  for (const GeoCoordinate& vertex : sliver[0]) EXPECT_NEAR(vertex.Longitude, WEST_SIDE, 2 * CENTIMETRE);

  // This polygon is outside the box, but one of its sides nearly goes through a corner. The result must be empty, not
  // the complete box.
  EXPECT_TRUE(GeoBoundingBox({35, 139}, {35.002, 139.002})
                  .GetPolygonSegments({{35.001, 138.999}, {34.998, 139.002}, {34.998, 138.999}})
                  .empty());

  const Coordinates inside{{1, 1}, {1, 5}, {5, 5}};
  EXPECT_EQ(BOX.GetPolygonSegments(inside).at(0), inside);  // keeps the order of its vertices
  EXPECT_THROW(BOX.GetPolygonSegments({{1, 1}, {2, 2}}), std::invalid_argument);
}

}  // namespace
}  // namespace plom
