#include "GeoBoundingBox.h"

#include <list>
#include <numbers>
#include <unordered_map>

#include "GpsUtils.h"

namespace plom {
namespace {

constexpr double MIN_ALTITUDE = 1e-6;  // metres; altitudes closer to 0 count as missing

using Polygon = std::vector<Vector2d>;

struct Edge {
  Vector2d From, To;
};

constexpr double HALF_CIRCLE = 180, FULL_CIRCLE = 360;

// Converts coordinates to a plane where x is the longitude and y the latitude, and back. Near the antimeridian,
// longitudes continue beyond 180 degrees in this plane, so that points on both sides of this meridian are neighbours.
class BoxPlane {
 public:
  explicit BoxPlane(const GeoBoundingBox& box)
      : _southWest(Vector2d::FromGeoCoordinate(box.SouthWest())),
        _northEast(Vector2d::FromGeoCoordinate(box.NorthEast())) {
    if (box.DoesIntersectAntimeridian()) _northEast.x += FULL_CIRCLE;
  }

  // Returns the box's corners clockwise from the south-west one, so that the inside lies to the right of every edge.
  Polygon Corners() const {
    return {_southWest, {_southWest.x, _northEast.y}, _northEast, {_northEast.x, _southWest.y}};
  }
  Vector2d ToPlane(const GeoCoordinate& coordinate) const {
    Vector2d point = Vector2d::FromGeoCoordinate(coordinate);
    const double longitudeFromCentre = point.x - (_southWest.x + _northEast.x) / 2;
    if (std::abs(longitudeFromCentre) > HALF_CIRCLE) point.x -= std::copysign(FULL_CIRCLE, longitudeFromCentre);
    return point;
  }
  static GeoCoordinate FromPlane(Vector2d point) {
    if (std::abs(point.x) > HALF_CIRCLE) point.x -= std::copysign(FULL_CIRCLE, point.x);
    return point.ToGeoCoordinate();
  }

 private:
  Vector2d _southWest, _northEast;
};

std::vector<Edge> EdgesOf(const Polygon& polygon) {
  std::vector<Edge> edges;
  for (std::size_t i = 0; i < polygon.size(); ++i) edges.push_back({polygon[i], NextOrFirst(polygon, i)});
  return edges;
}

// True if the point is on the left when you look from the start of the edge to its end. Returns std::nullopt if the
// point is on the infinite line through the edge.
std::optional<bool> IsLeftOf(const Edge& edge, const Vector2d& point) {
  const double crossProduct =
      (edge.To.x - edge.From.x) * (point.y - edge.To.y) - (edge.To.y - edge.From.y) * (point.x - edge.To.x);
  if (crossProduct == 0) return {};
  return crossProduct > 0;
}

// True if the segments p1-p2 and p3-p4 intersect, or only touch at an end point. Always false for parallel segments.
bool DoSegmentsIntersect(const Vector2d& p1, const Vector2d& p2, const Vector2d& p3, const Vector2d& p4) {
  const Vector2d a = p2 - p1, b = p3 - p4, c = p1 - p3;
  const double denominator = a.y * b.x - a.x * b.y;
  const double firstNumerator = c.x * b.y - c.y * b.x;
  const double secondNumerator = a.x * c.y - a.y * c.x;
  if (denominator > 0)
    return firstNumerator >= 0 && firstNumerator <= denominator && secondNumerator >= 0 &&
           secondNumerator <= denominator;
  if (denominator < 0)
    return firstNumerator <= 0 && firstNumerator >= denominator && secondNumerator <= 0 &&
           secondNumerator >= denominator;
  return false;
}

// Returns the point where the line through start and end intersects the line through the edge. Both lines are infinite.
// The point's altitude is interpolated between those of start and end.
Vector2d IntersectionWithEdge(const Edge& edge, const Vector2d& start, const Vector2d& end) {
  const double a1 = edge.To.y - edge.From.y, b1 = edge.From.x - edge.To.x, c1 = a1 * edge.From.x + b1 * edge.From.y;
  const double a2 = end.y - start.y, b2 = start.x - end.x, c2 = a2 * start.x + b2 * start.y;
  const double determinant = a1 * b2 - a2 * b1;
  if (determinant == 0) throw std::invalid_argument("Lines are parallel");
  Vector2d intersection{(b2 * c1 - b1 * c2) / determinant, (a1 * c2 - a2 * c1) / determinant};
  if (std::abs(start.Altitude) > MIN_ALTITUDE || std::abs(end.Altitude) > MIN_ALTITUDE)
    intersection.Altitude = Mathd::Lerp(start.Altitude, end.Altitude, Vector2d::InverseLerp(start, end, intersection));
  return intersection;
}

bool IsOnOutline(const Polygon& polygon, const Vector2d& point) {
  const auto isBetween = [](double value, double a, double b) {
    return value >= std::min(a, b) && value <= std::max(a, b);
  };
  for (const Edge& edge : EdgesOf(polygon))
    if (!IsLeftOf(edge, point) && isBetween(point.x, edge.From.x, edge.To.x) &&
        isBetween(point.y, edge.From.y, edge.To.y))
      return true;
  return false;
}

// Removes vertices that are equal to the one before, and the repeated first vertex at the end of a closed ring.
Polygon RemoveRepeatedVertices(const Polygon& polygon) {
  Polygon keptVertices;
  for (const Vector2d& vertex : polygon)
    if (keptVertices.empty() || !keptVertices.back().Equals(vertex)) keptVertices.push_back(vertex);
  while (keptVertices.size() > 1 && keptVertices.front().Equals(keptVertices.back())) keptVertices.pop_back();
  return keptVertices;
}

GeoBoundingBox::Coordinates ToCoordinates(const Polygon& polygon) {
  GeoBoundingBox::Coordinates coordinates;
  for (const Vector2d& point : polygon) coordinates.push_back(BoxPlane::FromPlane(point));
  return coordinates;
}

// Positive if the polygon is anticlockwise. Uses coordinates relative to the first vertex: with absolute ones, rounding
// errors could be larger than a small polygon.
double SignedArea(const Polygon& polygon) {
  double doubledArea = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Vector2d a = polygon[i] - polygon[0];
    const Vector2d b = NextOrFirst(polygon, i) - polygon[0];
    doubledArea += a.x * b.y - b.x * a.y;
  }
  return doubledArea / 2;
}

// A map from points to values. Points are equal if Vector2d::Equals() returns true. If the map contains several equal
// points, Find() returns the value that was added first.
template <class Value>
class PointLookup {
 public:
  void Add(const Vector2d& point, Value value) {
    _cells[{CellIndexOf(point.x), CellIndexOf(point.y)}].push_back({point, value, _pointCount++});
  }
  const Value* Find(const Vector2d& point) const {
    constexpr double TOLERANCE = Vector2d::kEpsilon;
    const Entry* earliestEntry = nullptr;
    for (auto x = CellIndexOf(point.x - TOLERANCE); x <= CellIndexOf(point.x + TOLERANCE); ++x)
      for (auto y = CellIndexOf(point.y - TOLERANCE); y <= CellIndexOf(point.y + TOLERANCE); ++y)
        if (const auto cell = _cells.find({x, y}); cell != _cells.end())
          for (const Entry& entry : cell->second)
            if (entry.Point.Equals(point) && (!earliestEntry || entry.InsertionOrder < earliestEntry->InsertionOrder))
              earliestEntry = &entry;
    return earliestEntry ? &earliestEntry->StoredValue : nullptr;
  }

 private:
  struct Entry {
    Vector2d Point;
    Value StoredValue;
    std::size_t InsertionOrder;
  };
  using Cell = std::pair<std::int64_t, std::int64_t>;
  struct CellHash {
    std::size_t operator()(const Cell& cell) const {
      return static_cast<std::size_t>(cell.first) * 0x9E3779B97F4A7C15u ^ static_cast<std::size_t>(cell.second);
    }
  };
  static std::int64_t CellIndexOf(double coordinate) {
    return static_cast<std::int64_t>(std::floor(coordinate / (16 * Vector2d::kEpsilon)));
  }

  std::unordered_map<Cell, std::vector<Entry>, CellHash> _cells;
  std::size_t _pointCount = 0;
};

// Clips a polygon to the box. Both outlines must be clockwise. The algorithm follows the polygon's outline. At each
// intersection, it changes from the polygon's outline to that of the box, or back.
class PolygonClipper {
 public:
  PolygonClipper(const Polygon& boxPolygon, const Polygon& polygon) : _boxRing(boxPolygon), _polygonRing(polygon) {
    const auto boxEdges = EdgesOf(boxPolygon);
    for (std::size_t i = 0; i < polygon.size(); ++i)
      for (const Edge& boxEdge : boxEdges) AddIntersectionOfSide(polygon, i, boxEdge);
    InsertIntersectionsIntoBox(boxEdges);
  }

  bool HasIntersections() const { return !_intersections.empty(); }

  // Returns the parts of the polygon inside the box. Returns std::nullopt if this algorithm fails, for example because
  // the outlines touch at a corner.
  std::optional<std::vector<Polygon>> ClippedParts() {
    if (_hasDegenerateIntersection) return {};
    std::vector<Polygon> parts;
    for (Intersection& intersection : _intersections)
      if (intersection.IsEnteringBox) {
        auto part = FollowOutlines(intersection);
        if (!part) return {};
        parts.push_back(std::move(*part));
      }
    return parts;
  }

 private:
  using Nodes = std::list<Vector2d>;
  // The vertices of an outline and its intersections with the other outline, in their order. NodesByPoint makes Find()
  // fast, because there may be thousands of intersections.
  struct Ring {
    explicit Ring(const Polygon& polygon) {
      for (const Vector2d& vertex : polygon) Insert(Points.end(), vertex);
    }
    Nodes::iterator Find(const Vector2d& point) {
      const Nodes::iterator* node = NodesByPoint.Find(point);
      return node ? *node : Points.end();
    }
    void Insert(Nodes::iterator before, const Vector2d& point) {
      NodesByPoint.Add(point, Points.insert(before, point));
    }

    Nodes Points;
    PointLookup<Nodes::iterator> NodesByPoint;
  };
  struct Intersection {
    Vector2d Point;
    bool IsEnteringBox;  // the polygon's outline enters the box at this point
    Vector2d BoxSideStart;
  };

  // Adds an intersection if the polygon's outline crosses this edge of the box at this vertex, or between this vertex
  // and the next one.
  void AddIntersectionOfSide(const Polygon& polygon, std::size_t vertexIndex, const Edge& boxEdge) {
    const Vector2d& vertex = polygon[vertexIndex];
    const Vector2d nextVertex = NextOrFirst(polygon, vertexIndex);
    if (const auto isVertexOutside = IsLeftOf(boxEdge, vertex)) {
      const auto isNextVertexOutside = IsLeftOf(boxEdge, nextVertex);
      if (!isNextVertexOutside || isNextVertexOutside == isVertexOutside ||
          !DoSegmentsIntersect(vertex, nextVertex, boxEdge.From, boxEdge.To))
        return;
      const Vector2d intersection = IntersectionWithEdge(boxEdge, vertex, nextVertex);
      if (_polygonRing.Find(intersection) != _polygonRing.Points.end())
        _hasDegenerateIntersection = true;  // a vertex is almost on the box's side, or the outline crosses a corner
      InsertIntersectionIntoPolygon(vertex, intersection);
      AddIntersection(boxEdge, intersection, *isVertexOutside);
    } else if (IsOnOutline({boxEdge.From, boxEdge.To}, vertex)) {
      const auto isPreviousVertexOutside = IsLeftOf(boxEdge, PreviousOrLast(polygon, vertexIndex));
      if (!isPreviousVertexOutside) return;
      std::optional<bool> isLaterVertexOutside;
      for (std::size_t offset = 1; offset < polygon.size() && !isLaterVertexOutside; ++offset)
        isLaterVertexOutside = IsLeftOf(boxEdge, polygon[(vertexIndex + offset) % polygon.size()]);
      if (isLaterVertexOutside && isLaterVertexOutside != isPreviousVertexOutside)
        AddIntersection(boxEdge, vertex, *isPreviousVertexOutside);
    }
  }

  void AddIntersection(const Edge& boxEdge, const Vector2d& intersection, bool isEnteringBox) {
    if (FindIntersection(intersection) || intersection.Equals(boxEdge.From) || intersection.Equals(boxEdge.To))
      _hasDegenerateIntersection = true;  // the intersection is at a corner, or was found twice
    if (FindIntersection(intersection)) return;
    _intersectionIndexByPoint.Add(intersection, _intersections.size());
    _intersections.push_back({intersection, isEnteringBox, boxEdge.From});
  }

  Intersection* FindIntersection(const Vector2d& point) {
    const std::size_t* index = _intersectionIndexByPoint.Find(point);
    return index ? &_intersections[*index] : nullptr;
  }

  // Inserts an intersection into the side of the polygon that starts at sideStart. The intersections of a side are
  // sorted by their distance from its start.
  void InsertIntersectionIntoPolygon(const Vector2d& sideStart, const Vector2d& intersection) {
    const auto startNode = _polygonRing.Find(sideStart);
    if (startNode == _polygonRing.Points.end()) return;
    const double distanceFromStart = Vector2d::Distance(sideStart, intersection);
    auto node = std::next(startNode);
    while (node != _polygonRing.Points.end() && Vector2d::Distance(sideStart, *node) <= distanceFromStart) ++node;
    _polygonRing.Insert(node, intersection);
  }

  // Inserts all intersections into the sides of the box. The intersections of a side are sorted by their distance from
  // its start.
  void InsertIntersectionsIntoBox(const std::vector<Edge>& boxEdges) {
    for (const Edge& boxEdge : boxEdges) {
      std::vector<std::pair<double, Vector2d>> sideIntersections;
      for (const Intersection& intersection : _intersections)
        if (intersection.BoxSideStart.Equals(boxEdge.From))
          sideIntersections.emplace_back(Vector2d::Distance(boxEdge.From, intersection.Point), intersection.Point);
      std::stable_sort(sideIntersections.begin(), sideIntersections.end(),
                       [](const auto& a, const auto& b) { return a.first < b.first; });
      const auto nextCorner = std::next(_boxRing.Find(boxEdge.From));
      for (const auto& [distance, point] : sideIntersections) _boxRing.Insert(nextCorner, point);
    }
  }

  // Returns the part of the polygon that begins at this intersection, or std::nullopt if the outlines do not lead back
  // to it. Clears IsEnteringBox at all intersections of this part, so that ClippedParts() returns the part only once.
  std::optional<Polygon> FollowOutlines(Intersection& startIntersection) {
    constexpr std::size_t MAX_ROUNDS = 4;
    Ring* currentRing = &_polygonRing;
    auto node = currentRing->Find(startIntersection.Point);
    Polygon part;
    for (std::size_t remainingSteps = MAX_ROUNDS * (_polygonRing.Points.size() + _boxRing.Points.size());
         remainingSteps > 0; --remainingSteps) {
      part.push_back(*node);
      if (++node == currentRing->Points.end()) node = currentRing->Points.begin();
      if (Intersection* intersection = FindIntersection(*node)) {
        intersection->IsEnteringBox = false;
        if (intersection == &startIntersection) return part;
        currentRing = currentRing == &_polygonRing ? &_boxRing : &_polygonRing;
        node = currentRing->Find(intersection->Point);
        if (node == currentRing->Points.end()) return {};
      }
    }
    return {};
  }

  Ring _boxRing;
  Ring _polygonRing;
  std::vector<Intersection> _intersections;
  PointLookup<std::size_t> _intersectionIndexByPoint;
  bool _hasDegenerateIntersection = false;
};

// Cuts the polygon at one side of the box after the other. This always works, but separate parts stay connected along
// the box's sides.
Polygon ClipBySides(const Polygon& boxPolygon, Polygon polygon) {
  for (const Edge& boxEdge : EdgesOf(boxPolygon)) {
    Polygon insidePart;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      const Vector2d& point = polygon[i];
      const Vector2d nextPoint = NextOrFirst(polygon, i);
      const bool isPointOutside = IsLeftOf(boxEdge, point).value_or(false);
      if (!isPointOutside) insidePart.push_back(point);
      if (isPointOutside != IsLeftOf(boxEdge, nextPoint).value_or(false))
        insidePart.push_back(IntersectionWithEdge(boxEdge, point, nextPoint));
    }
    polygon = RemoveRepeatedVertices(insidePart);
  }
  return polygon;
}

// True if the parts from PolygonClipper have the same total area as the polygon from ClipBySides(). Otherwise, the
// parts are wrong. This may happen if an outline intersects or touches itself, such as the outline of an area with a
// hole.
bool HaveSameArea(const std::vector<Polygon>& parts, const Polygon& clippedPolygon, const Polygon& boxPolygon) {
  constexpr double TOLERANCE = 1e-6;  // as a share of the box's area
  double uncoveredArea = std::abs(SignedArea(clippedPolygon));
  for (const Polygon& part : parts) uncoveredArea -= std::abs(SignedArea(part));
  return std::abs(uncoveredArea) <= TOLERANCE * std::abs(SignedArea(boxPolygon));
}

}  // namespace

GeoBoundingBox::GeoBoundingBox(const GeoCoordinate& southWest, const GeoCoordinate& northEast)
    : _southWest(southWest), _northEast(northEast) {
  const auto formatDegrees = [](double degrees) {
    // Formats the number in the same way as a coordinate: cuts it out of the coordinate's text "0,DEGREES,0".
    const std::string coordinateText = ToText(GeoCoordinate(0, degrees));
    return coordinateText.substr(2, coordinateText.size() - 4);
  };
  if (southWest.Latitude > northEast.Latitude)
    throw std::invalid_argument("Min Latitude should be less then max Latitude, minLat " +
                                formatDegrees(southWest.Latitude) + ", maxLat " + formatDegrees(northEast.Latitude));
  if (southWest.Longitude > northEast.Longitude && !DoesIntersectAntimeridian())
    throw std::invalid_argument("Min Longitude should be less then max Longitude, minLong " +
                                formatDegrees(southWest.Longitude) + ", maxLong " + formatDegrees(northEast.Longitude));
}

bool GeoBoundingBox::Contains(const GeoCoordinate& point) const {
  if (point.Latitude < _southWest.Latitude || point.Latitude > _northEast.Latitude) return false;
  const bool isEastOfWestSide = point.Longitude >= _southWest.Longitude;
  const bool isWestOfEastSide = point.Longitude <= _northEast.Longitude;
  return DoesIntersectAntimeridian() ? isEastOfWestSide || isWestOfEastSide : isEastOfWestSide && isWestOfEastSide;
}

std::vector<GeoBoundingBox::Coordinates> GeoBoundingBox::GetLineSegments(const Coordinates& points) const {
  const BoxPlane boxPlane(*this);
  const auto boxEdges = EdgesOf(boxPlane.Corners());
  const auto findIntersections = [&](const Vector2d& start, const Vector2d& end) {
    std::vector<Vector2d> intersections;
    for (const Edge& boxEdge : boxEdges)
      if (DoSegmentsIntersect(start, end, boxEdge.From, boxEdge.To))
        intersections.push_back(IntersectionWithEdge(boxEdge, start, end));
    return intersections;
  };
  // Returns the point where the line between a point in the box and a point outside crosses the box's outline. This is
  // the intersection farthest from innerPoint, because innerPoint is an intersection, too, if it is on a side.
  const auto findOutlineCrossing = [&](const Vector2d& innerPoint, const Vector2d& outerPoint) {
    Vector2d outlineCrossing = innerPoint;
    for (const Vector2d& intersection : findIntersections(innerPoint, outerPoint))
      if (Vector2d::Distance(innerPoint, intersection) > Vector2d::Distance(innerPoint, outlineCrossing))
        outlineCrossing = intersection;
    return BoxPlane::FromPlane(outlineCrossing);
  };

  std::vector<Coordinates> insideParts;
  bool isPreviousPointInside = false;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const bool isPointInside = Contains(points[i]);
    const Vector2d point = boxPlane.ToPlane(points[i]);
    const Vector2d previousPoint = i > 0 ? boxPlane.ToPlane(points[i - 1]) : point;
    if (isPreviousPointInside) {
      insideParts.back().push_back(isPointInside ? points[i] : findOutlineCrossing(previousPoint, point));
    } else if (isPointInside) {
      insideParts.emplace_back();
      if (i > 0) insideParts.back().push_back(findOutlineCrossing(point, previousPoint));
      insideParts.back().push_back(points[i]);
    } else if (i > 0) {
      // Both points are outside, but the line between them may cross the box. If the line only touches a corner, both
      // intersections are equal, and there is no part to add. The part begins at the intersection nearest to the
      // previous point, so that it keeps the line's direction, which may be the direction of flow.
      const auto intersections = findIntersections(previousPoint, point);
      const auto distanceFromPrevious = [&](const Vector2d& intersection) {
        return Vector2d::Distance(previousPoint, intersection);
      };
      const auto [nearestIntersection, farthestIntersection] =
          std::ranges::minmax_element(intersections, {}, distanceFromPrevious);
      if (nearestIntersection != farthestIntersection && !nearestIntersection->Equals(*farthestIntersection))
        insideParts.push_back(ToCoordinates({*nearestIntersection, *farthestIntersection}));
    }
    isPreviousPointInside = isPointInside;
  }
  return insideParts;
}

std::vector<GeoBoundingBox::Coordinates> GeoBoundingBox::GetPolygonSegments(const Coordinates& polygon) const {
  constexpr std::size_t MIN_VERTICES = 3;
  if (polygon.size() < MIN_VERTICES) throw std::invalid_argument("Polygon must have at least 3 points");

  const BoxPlane boxPlane(*this);
  const Polygon boxPolygon = boxPlane.Corners();
  Polygon planePolygon;
  for (const GeoCoordinate& vertex : polygon) planePolygon.push_back(boxPlane.ToPlane(vertex));
  const auto arePointsEqual = [](const Vector2d& a, const Vector2d& b) { return a.Equals(b); };
  if (std::equal(planePolygon.begin(), planePolygon.end(), boxPolygon.begin(), boxPolygon.end(), arePointsEqual))
    return {polygon};

  planePolygon = RemoveRepeatedVertices(planePolygon);
  // PolygonClipper needs clockwise polygons.
  if (SignedArea(planePolygon) > 0) std::reverse(planePolygon.begin(), planePolygon.end());

  PolygonClipper clipper(boxPolygon, planePolygon);
  if (!clipper.HasIntersections()) {
    const auto vertexOffBoxOutline = std::find_if(planePolygon.begin(), planePolygon.end(),
                                                  [&](const auto& v) { return !IsOnOutline(boxPolygon, v); });
    if (vertexOffBoxOutline == planePolygon.end() || IsPointInPolygon(boxPolygon, *vertexOffBoxOutline))
      return {polygon};
    // Returns the complete box if the polygon surrounds it. Tests the centre of the box, because a corner may be too
    // close to the outline.
    if (IsPointInPolygon(planePolygon, (boxPolygon[0] + boxPolygon[2]) / 2)) return {ToCoordinates(boxPolygon)};
    return {};
  }

  const Polygon clippedPolygon = ClipBySides(boxPolygon, planePolygon);
  std::vector<Coordinates> clippedParts;
  if (const auto parts = clipper.ClippedParts(); parts && HaveSameArea(*parts, clippedPolygon, boxPolygon)) {
    for (const Polygon& part : *parts) clippedParts.push_back(ToCoordinates(part));
  } else if (clippedPolygon.size() >= MIN_VERTICES) {
    clippedParts.push_back(ToCoordinates(clippedPolygon));
  }
  return clippedParts;
}

GeoBoundingBox GeoBoundingBox::BBoxFromCoordinate(const GeoCoordinate& coordinate, double radiusMetres) {
  const double latitude = GpsUtils::ConvertToRadians(coordinate.Latitude);
  const double longitude = GpsUtils::ConvertToRadians(coordinate.Longitude);
  const double earthRadius = WGS84EarthRadius(latitude);
  const double latitudeOffset = radiusMetres / earthRadius;
  const double longitudeOffset = radiusMetres / (earthRadius * std::cos(latitude));
  const auto createCorner = [](double latitudeRadians, double longitudeRadians) {
    constexpr double DEGREES_PER_RADIAN = HALF_CIRCLE / std::numbers::pi;
    return BoxPlane::FromPlane({longitudeRadians * DEGREES_PER_RADIAN, latitudeRadians * DEGREES_PER_RADIAN})
        .IgnoreAltitude();
  };
  return {createCorner(latitude - latitudeOffset, longitude - longitudeOffset),
          createCorner(latitude + latitudeOffset, longitude + longitudeOffset)};
}

double GeoBoundingBox::WGS84EarthRadius(double latitudeRadians) {
  constexpr double A = GpsUtils::SEMIMAJOR_AXIS;
  constexpr double B = GpsUtils::SEMIMINOR_AXIS;
  const double cosLatitude = std::cos(latitudeRadians);
  const double sinLatitude = std::sin(latitudeRadians);
  return std::hypot(A * A * cosLatitude, B * B * sinLatitude) / std::hypot(A * cosLatitude, B * sinLatitude);
}

bool IsPointInPolygon(const std::vector<Vector2d>& polygon, const Vector2d& point) {
  bool isInside = false;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Vector2d& a = polygon[i];
    const Vector2d b = PreviousOrLast(polygon, i);
    const bool isYBetweenVertices = (point.y > a.y && point.y <= b.y) || (point.y <= a.y && point.y > b.y);
    if (isYBetweenVertices && point.x > a.x + (point.y - a.y) / (b.y - a.y) * (b.x - a.x)) isInside = !isInside;
  }
  return isInside;
}

}  // namespace plom
