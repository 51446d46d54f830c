/*
 * Computes the demo site's pictures and models from its geometry. SurfaceColourAt decides what
 * lies at a point on the ground; DrawMapTile asks it for each pixel of a plain tile, and TraceRay
 * asks it where a ray from DrawStreetView meets the ground. CreateTerrainTile samples heights on a
 * grid and packs them with Lerc, and CreateHouseModel builds a box and passes it to GlbWriter. No
 * call leaves anything behind for another, so their order does not matter.
 */
#include "SitePictures.h"

#include <Lerc_c_api.h>

#include <numbers>

#include "GlbWriter.h"
#include "Image.h"
#include "Text.h"

namespace plom {
namespace {

// The 65 points enclose 64 steps and include both edges, so neighbouring tiles have the same
// points on their common edge.
constexpr int TERRAIN_GRID_SIZE = 65;       // rows and columns
constexpr double HEIGHT_TOLERANCE = 0.001;  // metres
constexpr double CAMERA_HEIGHT = 2.5;       // metres: the height of the camera on a car
constexpr double ROAD_HALF_WIDTH = 4;       // metres from the middle of the street
constexpr double PAVEMENT_HALF_WIDTH = 7.25;
constexpr double STREET_HALF_LENGTH = 90;  // metres from the site's origin to each end
constexpr double DASH_SPACING = 6;         // metres from one dash of the centre line to the next

constexpr Colour ASPHALT_COLOUR{0.33f, 0.34f, 0.36f, 1};
constexpr Colour ROAD_PAINT_COLOUR{0.92f, 0.92f, 0.9f, 1};
constexpr Colour PAVEMENT_COLOUR{0.74f, 0.72f, 0.69f, 1};
constexpr Colour GRASS_COLOUR{0.55f, 0.68f, 0.42f, 1};
constexpr Colour ROOF_COLOUR{0.66f, 0.38f, 0.3f, 1};
constexpr Colour WALL_COLOUR{0.83f, 0.78f, 0.7f, 1};
constexpr Colour SKY_COLOUR{0.62f, 0.77f, 0.93f, 1};
constexpr Colour HAZE_COLOUR{0.9f, 0.94f, 0.97f, 1};

bool IsOnRoad(SitePoint point) {
  return std::abs(point.North) < ROAD_HALF_WIDTH && std::abs(point.East) < STREET_HALF_LENGTH;
}

}  // namespace

Colour SitePictures::SurfaceColourAt(SitePoint point) const {
  // The order decides where areas overlap: houses cover the road, and the road covers the
  // pavement, whose limit of 7.25 m includes it.
  for (const SiteHouse& house : _site.Houses) {
    const double eastOfCorner = point.East - house.SouthWest.East, northOfCorner = point.North - house.SouthWest.North;
    if (eastOfCorner >= 0 && eastOfCorner < house.Width && northOfCorner >= 0 && northOfCorner < house.Depth)
      return ROOF_COLOUR;
  }
  if (IsOnRoad(point)) {
    // fmod keeps the sign of its first argument, so 6000 m are added to make it positive west of
    // the origin. East = -4 gives 5996 with remainder 2, which is below 3 and painted; -1 gives
    // remainder 5, a gap.
    const bool isDash =
        std::abs(point.North) < 0.08 && std::fmod(point.East + 1000 * DASH_SPACING, DASH_SPACING) < DASH_SPACING / 2;
    return isDash ? ROAD_PAINT_COLOUR : ASPHALT_COLOUR;
  }
  return std::abs(point.North) < PAVEMENT_HALF_WIDTH && std::abs(point.East) < STREET_HALF_LENGTH ? PAVEMENT_COLOUR
                                                                                                  : GRASS_COLOUR;
}

std::string SitePictures::DrawMapTile(int x, int y, int zoom, bool isOverlay, int pixels) const {
  constexpr int EXACT_POINT_SPACING = 64;  // pixels; the positions between two exact points are interpolated
  Image image(pixels, pixels);
  const double tilesPerSide = std::exp2(zoom);
  for (int row = 0; row < pixels; ++row) {
    // Row 0 of the image is the southernmost, but y counts from the north, hence the reversal. The
    // next line undoes the Web Mercator projection: a ratio of 0.5 is the equator.
    const double ratioFromTop = (y + (pixels - 1 - row + 0.5) / pixels) / tilesPerSide;
    const double latitude =
        std::atan(std::sinh(std::numbers::pi * (1 - 2 * ratioFromTop))) * GpsUtils::RADIANS_TO_DEGREES;
    const auto pointAt = [&](int column) {
      return _site.ToSitePoint(latitude, (x + (column + 0.5) / pixels) / tilesPerSide * 360 - 180);
    };
    SitePoint previousExactPoint, nextExactPoint = pointAt(0);
    for (int column = 0; column < pixels; ++column) {
      // At each multiple of 64 the old end becomes the new start, so a row of 256 pixels needs 5
      // conversions instead of 256.
      if (column % EXACT_POINT_SPACING == 0)
        previousExactPoint = std::exchange(nextExactPoint, pointAt(column + EXACT_POINT_SPACING));
      const double ratioToNextPoint = column % EXACT_POINT_SPACING / static_cast<double>(EXACT_POINT_SPACING);
      const SitePoint point{std::lerp(previousExactPoint.East, nextExactPoint.East, ratioToNextPoint),
                            std::lerp(previousExactPoint.North, nextExactPoint.North, ratioToNextPoint)};
      if (!isOverlay)
        image.SetPixel(column, row, SurfaceColourAt(point));
      else if (IsOnRoad(point))
        image.SetPixel(column, row, Colour{0.2f, 0.5f, 0.9f, 0.5f});
    }
  }
  return EncodePng(image);
}

std::string SitePictures::CreateTerrainTile(const TileId& tile) const {
  const GeoCoordinate &southWest = tile.SouthWest(), &northEast = tile.NorthEast();
  std::vector<float> heights;
  std::vector<unsigned char> terrainMask;
  for (int row = 0; row < TERRAIN_GRID_SIZE; ++row) {
    const double latitude = std::lerp(northEast.Latitude, southWest.Latitude, row / (TERRAIN_GRID_SIZE - 1.0));
    for (int column = 0; column < TERRAIN_GRID_SIZE; ++column) {
      const double longitude = std::lerp(southWest.Longitude, northEast.Longitude, column / (TERRAIN_GRID_SIZE - 1.0));
      const SitePoint position = _site.ToSitePoint(latitude, longitude);
      heights.push_back(static_cast<float>(_site.TerrainModelHeight(position)));
      terrainMask.push_back(_site.HasTerrain(position));
    }
  }
  constexpr unsigned FLOAT_DATA_TYPE = 6;
  unsigned writtenSize = 0;
  // Twice the raw size, 65 * 65 * 4 * 2 = 33800 bytes, is the room for the result. The encoder
  // does not enlarge it, but returns a status other than 0 if it fails.
  std::string compressedTile(heights.size() * sizeof(float) * 2, '\0');
  const lerc_status encodeStatus =
      lerc_encode(heights.data(), FLOAT_DATA_TYPE, 1, TERRAIN_GRID_SIZE, TERRAIN_GRID_SIZE, 1, 1, terrainMask.data(),
                  HEIGHT_TOLERANCE, reinterpret_cast<unsigned char*>(compressedTile.data()),
                  static_cast<unsigned>(compressedTile.size()), &writtenSize);
  if (encodeStatus != 0)
    throw std::runtime_error("The terrain could not be compressed, status " + std::to_string(encodeStatus) + ".");
  compressedTile.resize(writtenSize);
  return compressedTile;
}

// Returns the colour that is visible in this direction. The axes are east, north and up.
Colour SitePictures::TraceRay(const glm::dvec3& eye, const glm::dvec3& ray) const {
  const Colour skyColour = Mix(HAZE_COLOUR, SKY_COLOUR, static_cast<float>(std::clamp(ray.z * 2, 0.0, 1.0)));
  // The sky counts as 300 m away. Ground and houses beyond that stay hidden, and the last line
  // gives the sky the full haze of 60%.
  double nearestDistance = 300;
  Colour visibleColour = skyColour;
  // The test ray.z < 0 comes first, so that level rays do not divide by zero. From 2.5 m, ray.z =
  // -0.1 meets the ground after 25 m.
  if (ray.z < 0 && -eye.z / ray.z < nearestDistance) {
    nearestDistance = -eye.z / ray.z;
    visibleColour = SurfaceColourAt({eye.x + ray.x * nearestDistance, eye.y + ray.y * nearestDistance});
  }
  for (const SiteHouse& house : _site.Houses) {
    const glm::dvec3 lowCorner(house.SouthWest.East, house.SouthWest.North, 0);
    const glm::dvec3 lowPlaneDistances = (lowCorner - eye) / ray,
                     highPlaneDistances = (lowCorner + glm::dvec3(house.Width, house.Depth, house.Height) - eye) / ray;
    const glm::dvec3 entryDistances = glm::min(lowPlaneDistances, highPlaneDistances),
                     exitDistances = glm::max(lowPlaneDistances, highPlaneDistances);
    // The ray is in the box only while it is between the planes of all three axes, thus from the
    // latest entry to the earliest exit: entries 8, 10 and -5 with exits 20, 18 and 30 give 10 to
    // 18.
    const double entryDistance = std::max({entryDistances.x, entryDistances.y, entryDistances.z}),
                 exitDistance = std::min({exitDistances.x, exitDistances.y, exitDistances.z});
    // Skips a house behind or around the eye, one that the ray misses and one behind something
    // nearer.
    if (entryDistance <= 0 || entryDistance >= exitDistance || entryDistance >= nearestDistance) continue;
    nearestDistance = entryDistance;
    const bool isEastOrWestWall = entryDistances.x > entryDistances.y;
    visibleColour = Mix(WALL_COLOUR, BLACK, isEastOrWestWall ? 0.25f : 0.05f);
  }
  return Mix(visibleColour, HAZE_COLOUR, static_cast<float>(std::min(nearestDistance / 300, 1.0) * 0.6));
}

std::string SitePictures::DrawStreetView(SitePoint position, double headingDegrees, double pitchDegrees,
                                         int size) const {
  const double heading = GpsUtils::ConvertToRadians(headingDegrees), pitch = GpsUtils::ConvertToRadians(pitchDegrees);
  const glm::dvec3 ahead(std::sin(heading) * std::cos(pitch), std::cos(heading) * std::cos(pitch), std::sin(pitch));
  // With heading 0 and pitch 0, right is east, ahead is north and their product points up.
  const glm::dvec3 right(std::cos(heading), -std::sin(heading), 0), up = glm::cross(right, ahead);
  Image image(size, size);
  for (int row = 0; row < size; ++row)
    for (int column = 0; column < size; ++column) {
      // Offsets run from -1 to 1 at a distance of 1, which makes 45° to each side. Row 0 is the
      // lowest.
      const double rightOffset = 2 * (column + 0.5) / size - 1,
                   upOffset = 2 * (row + 0.5) / size - 1;  // a field of view of 90°
      image.SetPixel(column, row,
                     TraceRay({position.East, position.North, CAMERA_HEIGHT},
                              glm::normalize(ahead + right * rightOffset + up * upOffset)));
    }
  return EncodeJpg(image, 85);
}

std::string DrawSymbol(Colour colour, int size) {
  Image image(size, size, TRANSPARENT);
  const double centre = size / 2.0, radius = centre - 1;
  for (int row = 0; row < size; ++row)
    for (int column = 0; column < size; ++column) {
      const double distanceFromCentre = std::hypot(column + 0.5 - centre, row + 0.5 - centre);
      // Fades the edge over one pixel. For size 32 the radius is 15, so a pixel 14.6 from the
      // centre gets opacity 0.4, and the white edge starts beyond 12.
      const double coveredShare = std::clamp(radius - distanceFromCentre, 0.0, 1.0);
      const Colour fillColour = distanceFromCentre > radius * 0.8 ? WHITE : colour;
      if (coveredShare > 0) image.SetPixel(column, row, fillColour.WithAlpha(static_cast<float>(coveredShare)));
    }
  return EncodePng(image);
}

std::string CreateHouseModel(double width, double height, double depth) {
  const auto w = static_cast<float>(width / 2), h = static_cast<float>(height), d = static_cast<float>(depth / 2);
  // Each side of the house has its own four vertices, because shared normals would make the edges look round.
  const std::array<std::array<glm::vec3, 4>, 6> houseSides{{{{{-w, 0, d}, {w, 0, d}, {w, h, d}, {-w, h, d}}},
                                                            {{{w, 0, -d}, {-w, 0, -d}, {-w, h, -d}, {w, h, -d}}},
                                                            {{{w, 0, d}, {w, 0, -d}, {w, h, -d}, {w, h, d}}},
                                                            {{{-w, 0, -d}, {-w, 0, d}, {-w, h, d}, {-w, h, -d}}},
                                                            {{{-w, h, d}, {w, h, d}, {w, h, -d}, {-w, h, -d}}},
                                                            {{{-w, 0, -d}, {w, 0, -d}, {w, 0, d}, {-w, 0, d}}}}};
  MeshData houseMesh;
  for (const auto& side : houseSides) {
    const auto firstVertexIndex = static_cast<std::uint32_t>(houseMesh.Positions.size());
    // The corners go anticlockwise as seen from outside, so the product points outwards: for the
    // first side, (2w, 0, 0) and (0, h, 0) give +z. The measures must not be 0, or some sides have
    // no direction.
    const glm::vec3 normal = glm::normalize(glm::cross(side[1] - side[0], side[3] - side[0]));
    houseMesh.Positions.insert(houseMesh.Positions.end(), side.begin(), side.end());
    houseMesh.Normals.insert(houseMesh.Normals.end(), side.size(), normal);
    // Both triangles share the diagonal from corner 0 to 2. The second side gets 4, 5, 6 and 4, 6,
    // 7.
    for (const std::uint32_t index : {0, 1, 2, 0, 2, 3}) houseMesh.Indices().push_back(firstVertexIndex + index);
  }
  GlbWriter writer;
  const std::string meshJson = writer.AddMesh(houseMesh);
  return writer.CreateFile(
      R"("scene":0,"scenes":[{"nodes":[0]}],"nodes":[{"mesh":0,"name":"house"}],"meshes":[{"primitives":[{)" +
      meshJson +
      R"(,"material":0}]}],"materials":[{"pbrMetallicRoughness":{"baseColorFactor":[0.8,0.7,0.6,1],"metallicFactor":0}}])");
}

}  // namespace plom
