/*
 * Tests the creation of boxes, the search for points in them and the clipping of lines and
 * polygons. Many clipping cases use one box from 0 to 10 degrees in both directions, so that the
 * expected results can be worked out by hand. Line parts are compared point by point, but polygons
 * mostly by the number of parts and their total area, which leaves open where an outline begins.
 * Further cases cover the antimeridian, the running time and rounding near sides and corners.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "GeoBoundingBox.h"

namespace plom {
namespace {

using Coordinates = GeoBoundingBox::Coordinates;
const GeoBoundingBox TEN_DEGREE_BOX({0, 0}, {10, 10});

// Uses the shoelace formula, in square degrees. The modulo joins the last vertex to the first, so
// the outline need not repeat its first point. The absolute value makes the result independent of
// the winding.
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
  // The first longitude may be greater than the second: such a box runs east from 170 through 180
  // to -170.
  const GeoBoundingBox pacificBox({-10, 170}, {10, -170});
  EXPECT_TRUE(pacificBox.Contains({0, 175}) && pacificBox.Contains({0, -175}));
  EXPECT_FALSE(pacificBox.Contains({0, 0}));
  EXPECT_TRUE(TEN_DEGREE_BOX.Contains({10, 10}));
  const auto boxAroundPoint = GeoBoundingBox::BBoxFromCoordinate({0, 0}, 1000);
  // 1000 / 6378137 * 57.29578 is 0.00898315 degrees, so the box reaches the full 1000 metres south
  // of the point, not half of them.
  EXPECT_NEAR(boxAroundPoint.SouthWest().Latitude, -0.008983152841195214, 1e-15);
  EXPECT_NEAR(GeoBoundingBox::WGS84EarthRadius(0), 6378137, 1e-6);
}

TEST(GeoBoundingBox, ReturnsLinePartsInsideBox) {
  struct Case {
    const char* Name;
    Coordinates Line;
    std::vector<Coordinates> PartsInside;
  };
  // A line may give several parts, in its own order and direction. "out and back" leaves over
  // longitude 10 at latitude 5 and returns at latitude 6, hence two parts. "past a corner" touches
  // only (10, 10), which gives no part. A vertex on the side appears twice if the line leaves the
  // box there.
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
  for (const auto& [name, line, partsInside] : cases)
    EXPECT_EQ(TEN_DEGREE_BOX.GetLineSegments(line), partsInside) << name;
  const auto slopingParts = TEN_DEGREE_BOX.GetLineSegments({{5, 5, 2}, {5, 15, 4}});
  // Longitude 10 is halfway from 5 to 15, so the altitude is halfway from 2 to 4.
  EXPECT_NEAR(slopingParts.at(0).back().Altitude, 3, 1e-9);
}

// Clipping at longitude 180 must give the same result as at longitude 10.
TEST(GeoBoundingBox, ClipsAcrossAntimeridian) {
  const auto createCoordinate = [](double meridian, double latitude, double degreesEast) {
    return GeoCoordinate(latitude, std::remainder(meridian + degreesEast, 360));
  };
  const auto clipAtMeridian = [&](double meridian) {
    // The box reaches about 0.009 degrees to each side of its centre, so the meridian lies inside
    // it and both shapes cross its west side.
    const auto box = GeoBoundingBox::BBoxFromCoordinate(createCoordinate(meridian, 0, 0.001), 1000);
    auto partsInside =
        box.GetLineSegments({createCoordinate(meridian, 0.001, -0.02), createCoordinate(meridian, 0.001, 0.02)});
    for (auto& polygonPart :
         box.GetPolygonSegments({createCoordinate(meridian, -0.005, -0.02), createCoordinate(meridian, 0.005, -0.02),
                                 createCoordinate(meridian, 0.005, 0.004), createCoordinate(meridian, -0.005, 0.004)}))
      partsInside.push_back(std::move(polygonPart));
    // Longitudes are stored relative to the meridian: -179.99 near 180 becomes 0.01, as does 10.01
    // near 10.
    std::vector<std::pair<double, double>> points;
    for (const Coordinates& part : partsInside)
      for (const GeoCoordinate& point : part)
        points.emplace_back(point.Latitude, std::remainder(point.Longitude - meridian, 360));
    return points;
  };
  const auto pointsAt10 = clipAtMeridian(10), pointsAt180 = clipAtMeridian(180);
  // Two points come from the line and four from the clipped rectangle.
  ASSERT_EQ(pointsAt10.size(), 6u);
  ASSERT_EQ(pointsAt180.size(), pointsAt10.size());
  for (std::size_t i = 0; i < pointsAt180.size(); ++i) {
    EXPECT_NEAR(pointsAt180[i].first, pointsAt10[i].first, 1e-9);
    EXPECT_NEAR(pointsAt180[i].second, pointsAt10[i].second, 1e-9);
  }
}

// The polygon is a comb whose teeth cross a side of the box, like a long shoreline. Each tooth must be one part.
TEST(GeoBoundingBox, ClipsPolygonWithThousandsOfIntersections) {
  constexpr int TOOTH_COUNT = 2500;
  Coordinates comb{{20, 10}, {20, 0}};
  // A tooth is 0.002 degrees wide at latitude 12 and has its tip at latitude 9. The last one ends
  // at longitude 9.999, still within the box.
  for (int i = 0; i < TOOTH_COUNT; ++i) {
    const double toothLongitude = 0.002 + i * 0.004;
    comb.insert(comb.end(), {{12, toothLongitude - 0.001}, {9, toothLongitude}, {12, toothLongitude + 0.001}});
  }
  const std::clock_t clockAtStart = std::clock();
  const auto parts = TEN_DEGREE_BOX.GetPolygonSegments(comb);
  EXPECT_LT(static_cast<double>(std::clock() - clockAtStart) / CLOCKS_PER_SEC, 1);
  EXPECT_EQ(parts.size(), static_cast<std::size_t>(TOOTH_COUNT));
  // At latitude 10 a tooth has a third of its width left, 0.002 / 3, and its tip is 1 degree
  // further south. Half the product is its area in the box.
  EXPECT_NEAR(AreaOf(parts), TOOTH_COUNT * 0.002 / 3 / 2, 1e-6);
}

TEST(GeoBoundingBox, ClipsClockwiseAndAnticlockwisePolygons) {
  struct Case {
    const char* Name;
    Coordinates Polygon;
    std::size_t PartCount;
    double Area;
  };
  // "two arms" leaves two rectangles of 2 x 5 degrees, which makes 20. The polygon written with a
  // double vertex meets longitude 10 at latitudes 5 and 7. With its vertex at (9, 5), this leaves
  // a triangle of 2 * 5 / 2 = 5.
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
  for (const auto& [name, polygon, partCount, expectedArea] : cases) {
    const Coordinates reversedPolygon(polygon.rbegin(), polygon.rend());
    for (const auto& orientedPolygon : {polygon, reversedPolygon}) {
      const auto clippedParts = TEN_DEGREE_BOX.GetPolygonSegments(orientedPolygon);
      EXPECT_EQ(clippedParts.size(), partCount) << name;
      EXPECT_NEAR(AreaOf(clippedParts), expectedArea, 1e-6) << name;
    }
  }
  // Outlines that intersect themselves, as outlines drawn by hand may do, are also clipped to the box.
  for (const auto& part : TEN_DEGREE_BOX.GetPolygonSegments({{6, -2}, {12, -4}, {-5, 12}, {12, 13}}))
    for (const GeoCoordinate& vertex : part) EXPECT_TRUE(TEN_DEGREE_BOX.Contains(vertex)) << ToText(vertex);

  // This polygon is two centimetres wide and lies on the box's west side. The result must be a narrow polygon, too.
  constexpr double POLYGON_SOUTH = 35.000407855, BOX_WEST = 139, CENTIMETRE = 1e-7;  // degrees
  const auto sliverParts = GeoBoundingBox({35, BOX_WEST}, {35.001, 139.001})
                               .GetPolygonSegments({{POLYGON_SOUTH, BOX_WEST - CENTIMETRE},
                                                    {POLYGON_SOUTH + CENTIMETRE, BOX_WEST - CENTIMETRE},
                                                    {POLYGON_SOUTH + CENTIMETRE, BOX_WEST + CENTIMETRE},
                                                    {POLYGON_SOUTH, BOX_WEST + CENTIMETRE}});
  ASSERT_EQ(sliverParts.size(), 1u);
  // The part inside the box is only one CENTIMETRE wide. The tolerance is far below the box's
  // width of 0.001, so a result that runs along the box's other sides fails.
  for (const GeoCoordinate& vertex : sliverParts[0]) EXPECT_NEAR(vertex.Longitude, BOX_WEST, 2 * CENTIMETRE);

  // This polygon is outside the box, but one of its sides nearly goes through a corner. The result must be empty, not
  // the complete box.
  EXPECT_TRUE(GeoBoundingBox({35, 139}, {35.002, 139.002})
                  .GetPolygonSegments({{35.001, 138.999}, {34.998, 139.002}, {34.998, 138.999}})
                  .empty());

  // A polygon inside the box keeps the order of its vertices.
  const Coordinates innerPolygon{{1, 1}, {1, 5}, {5, 5}};
  EXPECT_EQ(TEN_DEGREE_BOX.GetPolygonSegments(innerPolygon).at(0), innerPolygon);
  // Two vertices enclose no area, and are refused instead of giving an empty result.
  EXPECT_THROW(TEN_DEGREE_BOX.GetPolygonSegments({{1, 1}, {2, 2}}), std::invalid_argument);
}

}  // namespace
}  // namespace plom
