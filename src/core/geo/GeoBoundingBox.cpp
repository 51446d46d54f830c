#include "GeoBoundingBox.h"

#include <list>
#include <numbers>
#include <unordered_map>

#include "GpsUtils.h"

namespace plom {
namespace {

constexpr double MIN_ALTITUDE = 1e-6;  // metres; smaller altitudes count as missing

using Polygon = std::vector<Vector2d>;

struct Edge {
  Vector2d From, To;
};

constexpr double HALF_CIRCLE = 180, FULL_CIRCLE = 360;

// Converts coordinates to a plane of longitude and latitude, and back. Near the antimeridian, longitudes continue
// beyond 180 degrees, so that neighbouring points have similar values.
class BoxPlane {
 public:
  explicit BoxPlane(const GeoBoundingBox& box)
      : _southWest(Vector2d::FromGeoCoordinate(box.SouthWest())),
        _northEast(Vector2d::FromGeoCoordinate(box.NorthEast())) {
    if (box.DoesIntersectAntimeridian()) _northEast.x += FULL_CIRCLE;
  }

  // Returns the corners clockwise from the south-west one, so that the inside lies to the right of every edge.
  Polygon Corners() const {
    return {_southWest, {_southWest.x, _northEast.y}, _northEast, {_northEast.x, _southWest.y}};
  }
  Vector2d ToPlane(const GeoCoordinate& coordinate) const {
    Vector2d point = Vector2d::FromGeoCoordinate(coordinate);
    const double fromCentre = point.x - (_southWest.x + _northEast.x) / 2;
    if (std::abs(fromCentre) > HALF_CIRCLE) point.x -= std::copysign(FULL_CIRCLE, fromCentre);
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

// True if the point is left of the edge. Returns std::nullopt if it is on the infinite line through the edge.
std::optional<bool> IsLeftOf(const Edge& edge, const Vector2d& point) {
  const double cross =
      (edge.To.x - edge.From.x) * (point.y - edge.To.y) - (edge.To.y - edge.From.y) * (point.x - edge.To.x);
  if (cross == 0) return {};
  return cross > 0;
}

// True if the segments intersect or only touch at an end point. Always false for parallel segments.
bool DoSegmentsIntersect(const Vector2d& p1, const Vector2d& p2, const Vector2d& p3, const Vector2d& p4) {
  const Vector2d a = p2 - p1, b = p3 - p4, c = p1 - p3;
  const double f = a.y * b.x - a.x * b.y;
  const double alpha = c.x * b.y - c.y * b.x;
  const double beta = a.x * c.y - a.y * c.x;
  if (f > 0) return alpha >= 0 && alpha <= f && beta >= 0 && beta <= f;
  if (f < 0) return alpha <= 0 && alpha >= f && beta <= 0 && beta >= f;
  return false;
}

// Returns the point where the infinite lines through the edge and through start and end intersect. Its altitude is
// interpolated between start and end.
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

// Finds a value by its point. Among points that are equal by Vector2d::Equals(), finds the value that was added
// first.
template <class Value>
class PointIndex {
 public:
  void Add(const Vector2d& point, Value value) {
    _cells[{CellOf(point.x), CellOf(point.y)}].push_back({point, value, _pointCount++});
  }
  const Value* Find(const Vector2d& point) const {
    constexpr double TOLERANCE = Vector2d::kEpsilon;
    const Entry* firstEntry = nullptr;
    for (auto x = CellOf(point.x - TOLERANCE); x <= CellOf(point.x + TOLERANCE); ++x)
      for (auto y = CellOf(point.y - TOLERANCE); y <= CellOf(point.y + TOLERANCE); ++y)
        if (const auto cell = _cells.find({x, y}); cell != _cells.end())
          for (const Entry& entry : cell->second)
            if (entry.Point.Equals(point) && (!firstEntry || entry.Order < firstEntry->Order)) firstEntry = &entry;
    return firstEntry ? &firstEntry->Item : nullptr;
  }

 private:
  struct Entry {
    Vector2d Point;
    Value Item;
    std::size_t Order;
  };
  using Cell = std::pair<std::int64_t, std::int64_t>;
  struct Hash {
    std::size_t operator()(const Cell& cell) const {
      return static_cast<std::size_t>(cell.first) * 0x9E3779B97F4A7C15u ^ static_cast<std::size_t>(cell.second);
    }
  };
  static std::int64_t CellOf(double coordinate) {
    return static_cast<std::int64_t>(std::floor(coordinate / (16 * Vector2d::kEpsilon)));
  }

  std::unordered_map<Cell, std::vector<Entry>, Hash> _cells;
  std::size_t _pointCount = 0;
};

// Intersects two clockwise polygons. Follows their outlines, and changes to the other outline at each intersection.
class PolygonClipper {
 public:
  PolygonClipper(const Polygon& clip, const Polygon& subject) : _clipRing(clip), _subjectRing(subject) {
    const auto edges = EdgesOf(clip);
    for (std::size_t i = 0; i < subject.size(); ++i)
      for (const Edge& edge : edges) FindIntersection(subject, i, edge);
    AddIntersectionsToClip(edges);
  }

  bool HasIntersections() const { return !_intersections.empty(); }

  // Returns the clipped parts, or std::nullopt if this algorithm fails, as for outlines that touch at a corner.
  std::optional<std::vector<Polygon>> ClippedParts() {
    if (_isDegenerate) return {};
    std::vector<Polygon> parts;
    for (Intersection& intersection : _intersections)
      if (intersection.IsEntering) {
        auto part = FollowOutlines(intersection);
        if (!part) return {};
        parts.push_back(std::move(*part));
      }
    return parts;
  }

 private:
  using Nodes = std::list<Vector2d>;
  // The vertices of a polygon. The index makes it fast to find one, as outlines may intersect a side thousands of
  // times.
  struct Ring {
    explicit Ring(const Polygon& polygon) {
      for (const Vector2d& vertex : polygon) Insert(Points.end(), vertex);
    }
    Nodes::iterator Find(const Vector2d& point) {
      const Nodes::iterator* found = Index.Find(point);
      return found ? *found : Points.end();
    }
    void Insert(Nodes::iterator before, const Vector2d& point) { Index.Add(point, Points.insert(before, point)); }

    Nodes Points;
    PointIndex<Nodes::iterator> Index;
  };
  struct Intersection {
    Vector2d Point;
    bool IsEntering;
    Vector2d ClipEdgeStart;
  };

  void FindIntersection(const Polygon& subject, std::size_t index, const Edge& edge) {
    const Vector2d& point = subject[index];
    const Vector2d next = NextOrFirst(subject, index);
    if (const auto isOutside = IsLeftOf(edge, point)) {
      const auto isNextOutside = IsLeftOf(edge, next);
      if (!isNextOutside || isNextOutside == isOutside || !DoSegmentsIntersect(point, next, edge.From, edge.To)) return;
      const Vector2d intersection = IntersectionWithEdge(edge, point, next);
      if (_subjectRing.Find(intersection) != _subjectRing.Points.end())
        _isDegenerate = true;  // a vertex is almost on the side
      InsertAfter(point, intersection);
      AddIntersection(edge, intersection, *isOutside);
    } else if (IsOnOutline({edge.From, edge.To}, point)) {
      const auto wasOutside = IsLeftOf(edge, PreviousOrLast(subject, index));
      if (!wasOutside) return;
      std::optional<bool> willBeOutside;
      for (std::size_t step = 1; step < subject.size() && !willBeOutside; ++step)
        willBeOutside = IsLeftOf(edge, subject[(index + step) % subject.size()]);
      if (willBeOutside && willBeOutside != wasOutside) AddIntersection(edge, point, *wasOutside);
    }
  }

  void AddIntersection(const Edge& edge, const Vector2d& intersection, bool isEntering) {
    if (Find(intersection) || intersection.Equals(edge.From) || intersection.Equals(edge.To))
      _isDegenerate = true;  // the intersection is at a corner, or was found twice
    if (Find(intersection)) return;
    _intersectionIndex.Add(intersection, _intersections.size());
    _intersections.push_back({intersection, isEntering, edge.From});
  }

  Intersection* Find(const Vector2d& point) {
    const std::size_t* found = _intersectionIndex.Find(point);
    return found ? &_intersections[*found] : nullptr;
  }

  // Inserts an intersection into the subject polygon, after the start vertex, sorted by the distance from it.
  void InsertAfter(const Vector2d& start, const Vector2d& point) {
    const auto first = _subjectRing.Find(start);
    if (first == _subjectRing.Points.end()) return;
    const double distance = Vector2d::Distance(start, point);
    auto node = std::next(first);
    while (node != _subjectRing.Points.end() && Vector2d::Distance(start, *node) <= distance) ++node;
    _subjectRing.Insert(node, point);
  }

  // Inserts the intersections into the sides of the box, sorted by their distance from the start of the side.
  void AddIntersectionsToClip(const std::vector<Edge>& edges) {
    for (const Edge& edge : edges) {
      std::vector<std::pair<double, Vector2d>> onSide;
      for (const Intersection& intersection : _intersections)
        if (intersection.ClipEdgeStart.Equals(edge.From))
          onSide.emplace_back(Vector2d::Distance(edge.From, intersection.Point), intersection.Point);
      std::stable_sort(onSide.begin(), onSide.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
      const auto nextCorner = std::next(_clipRing.Find(edge.From));
      for (const auto& [distance, point] : onSide) _clipRing.Insert(nextCorner, point);
    }
  }

  std::optional<Polygon> FollowOutlines(Intersection& start) {
    constexpr std::size_t MAX_LAPS = 4;
    Ring* ring = &_subjectRing;
    auto node = ring->Find(start.Point);
    Polygon polygon;
    for (std::size_t steps = MAX_LAPS * (_subjectRing.Points.size() + _clipRing.Points.size()); steps > 0; --steps) {
      polygon.push_back(*node);
      if (++node == ring->Points.end()) node = ring->Points.begin();
      if (Intersection* intersection = Find(*node)) {
        intersection->IsEntering = false;
        if (intersection == &start) return polygon;
        ring = ring == &_subjectRing ? &_clipRing : &_subjectRing;
        node = ring->Find(intersection->Point);
        if (node == ring->Points.end()) return {};
      }
    }
    return {};
  }

  Ring _clipRing;
  Ring _subjectRing;
  std::vector<Intersection> _intersections;
  PointIndex<std::size_t> _intersectionIndex;
  bool _isDegenerate = false;
};

// Clips the polygon by one side after the other. This always works, but separate parts stay connected along the box's
// sides.
Polygon ClipBySides(const Polygon& clip, Polygon polygon) {
  for (const Edge& edge : EdgesOf(clip)) {
    Polygon insidePart;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      const Vector2d& point = polygon[i];
      const Vector2d next = NextOrFirst(polygon, i);
      const bool isOutside = IsLeftOf(edge, point).value_or(false);
      if (!isOutside) insidePart.push_back(point);
      if (isOutside != IsLeftOf(edge, next).value_or(false))
        insidePart.push_back(IntersectionWithEdge(edge, point, next));
    }
    polygon = RemoveRepeatedVertices(insidePart);
  }
  return polygon;
}

// Checks the result of PolygonClipper by its area. The result may be wrong if an outline intersects or touches itself,
// such as the outline of an area with a hole.
bool HaveSameArea(const std::vector<Polygon>& parts, const Polygon& clipped, const Polygon& clip) {
  constexpr double TOLERANCE = 1e-6;  // ratio of the box's area
  double difference = std::abs(SignedArea(clipped));
  for (const Polygon& part : parts) difference -= std::abs(SignedArea(part));
  return std::abs(difference) <= TOLERANCE * std::abs(SignedArea(clip));
}

}  // namespace

GeoBoundingBox::GeoBoundingBox(const GeoCoordinate& southWest, const GeoCoordinate& northEast)
    : _southWest(southWest), _northEast(northEast) {
  const auto text = [](double degrees) {
    const std::string coordinate = ToText(GeoCoordinate(0, degrees));  // "0,DEGREES,0", of which only DEGREES is used
    return coordinate.substr(2, coordinate.size() - 4);
  };
  if (southWest.Latitude > northEast.Latitude)
    throw std::invalid_argument("Min Latitude should be less then max Latitude, minLat " + text(southWest.Latitude) +
                                ", maxLat " + text(northEast.Latitude));
  if (southWest.Longitude > northEast.Longitude && !DoesIntersectAntimeridian())
    throw std::invalid_argument("Min Longitude should be less then max Longitude, minLong " +
                                text(southWest.Longitude) + ", maxLong " + text(northEast.Longitude));
}

bool GeoBoundingBox::Contains(const GeoCoordinate& point) const {
  if (point.Latitude < _southWest.Latitude || point.Latitude > _northEast.Latitude) return false;
  const bool isEastOfWest = point.Longitude >= _southWest.Longitude;
  const bool isWestOfEast = point.Longitude <= _northEast.Longitude;
  return DoesIntersectAntimeridian() ? isEastOfWest || isWestOfEast : isEastOfWest && isWestOfEast;
}

std::vector<GeoBoundingBox::Coordinates> GeoBoundingBox::GetLineSegments(const Coordinates& points) const {
  const BoxPlane plane(*this);
  const auto edges = EdgesOf(plane.Corners());
  const auto intersections = [&](const Vector2d& start, const Vector2d& end) {
    std::vector<Vector2d> found;
    for (const Edge& edge : edges)
      if (DoSegmentsIntersect(start, end, edge.From, edge.To)) found.push_back(IntersectionWithEdge(edge, start, end));
    return found;
  };
  // Returns where the line leaves the box. If the inner point is on a side, it is an intersection, too, so the farthest
  // intersection is the right one.
  const auto pointOnSide = [&](const Vector2d& inside, const Vector2d& outside) {
    Vector2d farthest = inside;
    for (const Vector2d& intersection : intersections(inside, outside))
      if (Vector2d::Distance(inside, intersection) > Vector2d::Distance(inside, farthest)) farthest = intersection;
    return BoxPlane::FromPlane(farthest);
  };

  std::vector<Coordinates> pieces;
  bool wasInside = false;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const bool isInside = Contains(points[i]);
    const Vector2d point = plane.ToPlane(points[i]);
    const Vector2d previous = i > 0 ? plane.ToPlane(points[i - 1]) : point;
    if (wasInside) {
      pieces.back().push_back(isInside ? points[i] : pointOnSide(previous, point));
    } else if (isInside) {
      pieces.emplace_back();
      if (i > 0) pieces.back().push_back(pointOnSide(point, previous));
      pieces.back().push_back(points[i]);
    } else if (i > 0) {
      // Both points are outside, but the line between them may cross the box. At a corner, both intersections are
      // equal, and there is no piece. A piece keeps the line's direction, as it may be the direction of flow.
      const auto found = intersections(previous, point);
      const auto fromStart = [&](const Vector2d& intersection) { return Vector2d::Distance(previous, intersection); };
      const auto [first, last] = std::ranges::minmax_element(found, {}, fromStart);
      if (first != last && !first->Equals(*last)) pieces.push_back(ToCoordinates({*first, *last}));
    }
    wasInside = isInside;
  }
  return pieces;
}

std::vector<GeoBoundingBox::Coordinates> GeoBoundingBox::GetPolygonSegments(const Coordinates& polygon) const {
  constexpr std::size_t MIN_VERTICES = 3;
  if (polygon.size() < MIN_VERTICES) throw std::invalid_argument("Polygon must have at least 3 points");

  const BoxPlane plane(*this);
  const Polygon clip = plane.Corners();
  Polygon subject;
  for (const GeoCoordinate& vertex : polygon) subject.push_back(plane.ToPlane(vertex));
  const auto isSame = [](const Vector2d& a, const Vector2d& b) { return a.Equals(b); };
  if (std::equal(subject.begin(), subject.end(), clip.begin(), clip.end(), isSame)) return {polygon};

  subject = RemoveRepeatedVertices(subject);
  // PolygonClipper needs clockwise polygons.
  if (SignedArea(subject) > 0) std::reverse(subject.begin(), subject.end());

  PolygonClipper clipper(clip, subject);
  if (!clipper.HasIntersections()) {
    const auto vertexOffOutline =
        std::find_if(subject.begin(), subject.end(), [&](const auto& v) { return !IsOnOutline(clip, v); });
    if (vertexOffOutline == subject.end() || IsPointInPolygon(clip, *vertexOffOutline)) return {polygon};
    // If the polygon surrounds the box, returns the box. Tests its centre, as a corner may be too close to the outline.
    if (IsPointInPolygon(subject, (clip[0] + clip[2]) / 2)) return {ToCoordinates(clip)};
    return {};
  }

  const Polygon clippedPolygon = ClipBySides(clip, subject);
  std::vector<Coordinates> segments;
  if (const auto parts = clipper.ClippedParts(); parts && HaveSameArea(*parts, clippedPolygon, clip)) {
    for (const Polygon& part : *parts) segments.push_back(ToCoordinates(part));
  } else if (clippedPolygon.size() >= MIN_VERTICES) {
    segments.push_back(ToCoordinates(clippedPolygon));
  }
  return segments;
}

GeoBoundingBox GeoBoundingBox::BBoxFromCoordinate(const GeoCoordinate& coordinate, double radiusMetres) {
  const double latitude = GpsUtils::ConvertToRadians(coordinate.Latitude);
  const double longitude = GpsUtils::ConvertToRadians(coordinate.Longitude);
  const double earthRadius = WGS84EarthRadius(latitude);
  const double latitudeRadius = radiusMetres / earthRadius;
  const double longitudeRadius = radiusMetres / (earthRadius * std::cos(latitude));
  const auto corner = [](double latitudeRadians, double longitudeRadians) {
    constexpr double DEGREES = HALF_CIRCLE / std::numbers::pi;
    return BoxPlane::FromPlane({longitudeRadians * DEGREES, latitudeRadians * DEGREES}).IgnoreAltitude();
  };
  return {corner(latitude - latitudeRadius, longitude - longitudeRadius),
          corner(latitude + latitudeRadius, longitude + longitudeRadius)};
}

double GeoBoundingBox::WGS84EarthRadius(double latitudeRadians) {
  constexpr double A = GpsUtils::SEMIMAJOR_AXIS;
  constexpr double B = GpsUtils::SEMIMINOR_AXIS;
  const double cosine = std::cos(latitudeRadians);
  const double sine = std::sin(latitudeRadians);
  return std::hypot(A * A * cosine, B * B * sine) / std::hypot(A * cosine, B * sine);
}

bool IsPointInPolygon(const std::vector<Vector2d>& polygon, const Vector2d& point) {
  bool isInside = false;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Vector2d& a = polygon[i];
    const Vector2d b = PreviousOrLast(polygon, i);
    const bool isCrossed = (point.y > a.y && point.y <= b.y) || (point.y <= a.y && point.y > b.y);
    if (isCrossed && point.x > a.x + (point.y - a.y) / (b.y - a.y) * (b.x - a.x)) isInside = !isInside;
  }
  return isInside;
}

}  // namespace plom
