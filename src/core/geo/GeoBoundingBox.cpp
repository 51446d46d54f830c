#include "GeoBoundingBox.h"

#include <list>
#include <numbers>
#include <unordered_map>

#include "GpsUtils.h"

namespace plom {
namespace {

constexpr double HAS_ALTITUDE = 1e-6;  // metres

using Polygon = std::vector<Vector2d>;

struct Edge {
  Vector2d From, To;
};

constexpr double HALF_TURN = 180, WHOLE_TURN = 360;

// The plane round a box. Longitudes go on across the antimeridian, so that neighbours there are near each other.
class BoxPlane {
 public:
  explicit BoxPlane(const GeoBoundingBox& box)
      : _southWest(Vector2d::FromGeoCoordinate(box.SouthWest())),
        _northEast(Vector2d::FromGeoCoordinate(box.NorthEast())) {
    if (box.DoesIntersectAntimeridian()) _northEast.x += WHOLE_TURN;
  }

  // Clockwise from the south-west corner, so that the inside lies to the right of every edge.
  Polygon Corners() const {
    return {_southWest, {_southWest.x, _northEast.y}, _northEast, {_northEast.x, _southWest.y}};
  }
  Vector2d From(const GeoCoordinate& coordinate) const {
    Vector2d point = Vector2d::FromGeoCoordinate(coordinate);
    const double fromCentre = point.x - (_southWest.x + _northEast.x) / 2;
    if (std::abs(fromCentre) > HALF_TURN) point.x -= std::copysign(WHOLE_TURN, fromCentre);
    return point;
  }
  static GeoCoordinate Back(Vector2d point) {
    if (std::abs(point.x) > HALF_TURN) point.x -= std::copysign(WHOLE_TURN, point.x);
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

// Nothing for a point on the edge's infinite line.
std::optional<bool> IsLeftOf(const Edge& edge, const Vector2d& point) {
  const double cross =
      (edge.To.x - edge.From.x) * (point.y - edge.To.y) - (edge.To.y - edge.From.y) * (point.x - edge.To.x);
  if (cross == 0) return {};
  return cross > 0;
}

// End points included; parallel segments never meet.
bool DoSegmentsMeet(const Vector2d& p1, const Vector2d& p2, const Vector2d& p3, const Vector2d& p4) {
  const Vector2d a = p2 - p1, b = p3 - p4, c = p1 - p3;
  const double f = a.y * b.x - a.x * b.y;
  const double alpha = c.x * b.y - c.y * b.x;
  const double beta = a.x * c.y - a.y * c.x;
  if (f > 0) return alpha >= 0 && alpha <= f && beta >= 0 && beta <= f;
  if (f < 0) return alpha <= 0 && alpha >= f && beta <= 0 && beta >= f;
  return false;
}

// Where the lines cross, with the altitude of the stretch there.
Vector2d CrossingWithEdge(const Edge& edge, const Vector2d& start, const Vector2d& end) {
  const double a1 = edge.To.y - edge.From.y, b1 = edge.From.x - edge.To.x, c1 = a1 * edge.From.x + b1 * edge.From.y;
  const double a2 = end.y - start.y, b2 = start.x - end.x, c2 = a2 * start.x + b2 * start.y;
  const double determinant = a1 * b2 - a2 * b1;
  if (determinant == 0) throw std::invalid_argument("Lines are parallel");
  Vector2d crossing{(b2 * c1 - b1 * c2) / determinant, (a1 * c2 - a2 * c1) / determinant};
  if (std::abs(start.Altitude) > HAS_ALTITUDE || std::abs(end.Altitude) > HAS_ALTITUDE)
    crossing.Altitude = Mathd::Lerp(start.Altitude, end.Altitude, Vector2d::InverseLerp(start, end, crossing));
  return crossing;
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

// Without vertices that repeat the one before, such as the last one of a ring that is written closed.
Polygon WithoutRepeats(const Polygon& polygon) {
  Polygon distinct;
  for (const Vector2d& vertex : polygon)
    if (distinct.empty() || !distinct.back().Equals(vertex)) distinct.push_back(vertex);
  while (distinct.size() > 1 && distinct.front().Equals(distinct.back())) distinct.pop_back();
  return distinct;
}

GeoBoundingBox::Coordinates ToCoordinates(const Polygon& polygon) {
  GeoBoundingBox::Coordinates coordinates;
  for (const Vector2d& point : polygon) coordinates.push_back(BoxPlane::Back(point));
  return coordinates;
}

// Measured from the first vertex: in whole degrees a small polygon would drown in rounding.
double SignedArea(const Polygon& polygon) {
  double doubled = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Vector2d a = polygon[i] - polygon[0];
    const Vector2d b = NextOrFirst(polygon, i) - polygon[0];
    doubled += a.x * b.y - b.x * a.y;
  }
  return doubled / 2;
}

// Finds what was added at a place, or so near that the two count as equal: the first of several.
template <class Value>
class PointIndex {
 public:
  void Add(const Vector2d& point, Value value) {
    _cells[{CellOf(point.x), CellOf(point.y)}].push_back({point, value, _count++});
  }
  const Value* Find(const Vector2d& point) const {
    constexpr double NEAR = Vector2d::kEpsilon;
    const Entry* first = nullptr;
    for (auto x = CellOf(point.x - NEAR); x <= CellOf(point.x + NEAR); ++x)
      for (auto y = CellOf(point.y - NEAR); y <= CellOf(point.y + NEAR); ++y)
        if (const auto cell = _cells.find({x, y}); cell != _cells.end())
          for (const Entry& entry : cell->second)
            if (entry.Point.Equals(point) && (!first || entry.Order < first->Order)) first = &entry;
    return first ? &first->Item : nullptr;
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
  std::size_t _count = 0;
};

// Cuts two clockwise polygons against each other by walking along both outlines and changing over at each crossing.
class OutlineWalk {
 public:
  OutlineWalk(const Polygon& clip, const Polygon& subject) : _clip(clip), _subject(subject) {
    const auto edges = EdgesOf(clip);
    for (std::size_t i = 0; i < subject.size(); ++i)
      for (const Edge& edge : edges) FindCrossing(subject, i, edge);
    AddCrossingsToClip(edges);
  }

  bool HasCrossings() const { return !_crossings.empty(); }

  // Nothing when touching corners leave no way around.
  std::optional<std::vector<Polygon>> Parts() {
    if (_isDegenerate) return {};
    std::vector<Polygon> parts;
    for (Crossing& crossing : _crossings)
      if (crossing.IsEntering) {
        auto part = Walk(crossing);
        if (!part) return {};
        parts.push_back(std::move(*part));
      }
    return parts;
  }

 private:
  using Nodes = std::list<Vector2d>;
  // Its nodes are found by their places: outlines may cross a side thousands of times.
  struct Ring {
    explicit Ring(const Polygon& polygon) {
      for (const Vector2d& vertex : polygon) Insert(Points.end(), vertex);
    }
    Nodes::iterator Find(const Vector2d& point) {
      const Nodes::iterator* found = Places.Find(point);
      return found ? *found : Points.end();
    }
    void Insert(Nodes::iterator before, const Vector2d& point) { Places.Add(point, Points.insert(before, point)); }

    Nodes Points;
    PointIndex<Nodes::iterator> Places;
  };
  struct Crossing {
    Vector2d Point;
    bool IsEntering;
    Vector2d SideStart;
  };

  void FindCrossing(const Polygon& subject, std::size_t index, const Edge& edge) {
    const Vector2d& point = subject[index];
    const Vector2d next = NextOrFirst(subject, index);
    if (const auto isOutside = IsLeftOf(edge, point)) {
      const auto isNextOutside = IsLeftOf(edge, next);
      if (!isNextOutside || isNextOutside == isOutside || !DoSegmentsMeet(point, next, edge.From, edge.To)) return;
      const Vector2d crossing = CrossingWithEdge(edge, point, next);
      if (_subject.Find(crossing) != _subject.Points.end()) _isDegenerate = true;  // a vertex all but on the side
      InsertBehind(point, crossing);
      Record(edge, crossing, *isOutside);
    } else if (IsOnOutline({edge.From, edge.To}, point)) {
      const auto wasOutside = IsLeftOf(edge, PreviousOrLast(subject, index));
      if (!wasOutside) return;
      std::optional<bool> willBeOutside;
      for (std::size_t step = 1; step < subject.size() && !willBeOutside; ++step)
        willBeOutside = IsLeftOf(edge, subject[(index + step) % subject.size()]);
      if (willBeOutside && willBeOutside != wasOutside) Record(edge, point, *wasOutside);
    }
  }

  void Record(const Edge& edge, const Vector2d& crossing, bool isEntering) {
    if (Find(crossing) || crossing.Equals(edge.From) || crossing.Equals(edge.To)) _isDegenerate = true;  // at a corner
    if (Find(crossing)) return;
    _crossingPlaces.Add(crossing, _crossings.size());
    _crossings.push_back({crossing, isEntering, edge.From});
  }

  Crossing* Find(const Vector2d& point) {
    const std::size_t* found = _crossingPlaces.Find(point);
    return found ? &_crossings[*found] : nullptr;
  }

  // Into the subject behind the start point, before the first node that is farther from it.
  void InsertBehind(const Vector2d& start, const Vector2d& point) {
    const auto first = _subject.Find(start);
    if (first == _subject.Points.end()) return;
    const double distance = Vector2d::Distance(start, point);
    auto node = std::next(first);
    while (node != _subject.Points.end() && Vector2d::Distance(start, *node) <= distance) ++node;
    _subject.Insert(node, point);
  }

  // Each side's crossings in the order in which they lie on it.
  void AddCrossingsToClip(const std::vector<Edge>& edges) {
    for (const Edge& edge : edges) {
      std::vector<std::pair<double, Vector2d>> onSide;
      for (const Crossing& crossing : _crossings)
        if (crossing.SideStart.Equals(edge.From))
          onSide.emplace_back(Vector2d::Distance(edge.From, crossing.Point), crossing.Point);
      std::stable_sort(onSide.begin(), onSide.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
      const auto behind = std::next(_clip.Find(edge.From));
      for (const auto& [distance, point] : onSide) _clip.Insert(behind, point);
    }
  }

  std::optional<Polygon> Walk(Crossing& start) {
    constexpr std::size_t LAPS = 4;
    Ring* ring = &_subject;
    auto node = ring->Find(start.Point);
    Polygon polygon;
    for (std::size_t steps = LAPS * (_subject.Points.size() + _clip.Points.size()); steps > 0; --steps) {
      polygon.push_back(*node);
      if (++node == ring->Points.end()) node = ring->Points.begin();
      if (Crossing* crossing = Find(*node)) {
        crossing->IsEntering = false;
        if (crossing == &start) return polygon;
        ring = ring == &_subject ? &_clip : &_subject;
        node = ring->Find(crossing->Point);
        if (node == ring->Points.end()) return {};
      }
    }
    return {};
  }

  Ring _clip;
  Ring _subject;
  std::vector<Crossing> _crossings;
  PointIndex<std::size_t> _crossingPlaces;
  bool _isDegenerate = false;
};

// Cuts side by side. It never fails, but joins separate parts along the box's sides.
Polygon CutBySides(const Polygon& clip, Polygon polygon) {
  for (const Edge& edge : EdgesOf(clip)) {
    Polygon inside;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      const Vector2d& point = polygon[i];
      const Vector2d next = NextOrFirst(polygon, i);
      const bool isOutside = IsLeftOf(edge, point).value_or(false);
      if (!isOutside) inside.push_back(point);
      if (isOutside != IsLeftOf(edge, next).value_or(false)) inside.push_back(CrossingWithEdge(edge, point, next));
    }
    polygon = WithoutRepeats(inside);
  }
  return polygon;
}

// An outline that crosses or touches itself, as one round a hole does, may lead the walk astray and out of the box.
bool DoAddUp(const std::vector<Polygon>& parts, const Polygon& cut, const Polygon& clip) {
  constexpr double TOLERANCE = 1e-6;  // of the box
  double missing = std::abs(SignedArea(cut));
  for (const Polygon& part : parts) missing -= std::abs(SignedArea(part));
  return std::abs(missing) <= TOLERANCE * std::abs(SignedArea(clip));
}

}  // namespace

GeoBoundingBox::GeoBoundingBox(const GeoCoordinate& southWest, const GeoCoordinate& northEast)
    : _southWest(southWest), _northEast(northEast) {
  const auto text = [](double degrees) {
    const std::string coordinate = ToText(GeoCoordinate(0, degrees));  // "0,degrees,0"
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
  const auto crossings = [&](const Vector2d& start, const Vector2d& end) {
    std::vector<Vector2d> found;
    for (const Edge& edge : edges)
      if (DoSegmentsMeet(start, end, edge.From, edge.To)) found.push_back(CrossingWithEdge(edge, start, end));
    return found;
  };
  // A vertex may lie on one side while the line leaves through the opposite one: the farthest crossing counts.
  const auto borderPoint = [&](const Vector2d& inside, const Vector2d& outside) {
    Vector2d farthest = inside;
    for (const Vector2d& crossing : crossings(inside, outside))
      if (Vector2d::Distance(inside, crossing) > Vector2d::Distance(inside, farthest)) farthest = crossing;
    return BoxPlane::Back(farthest);
  };

  std::vector<Coordinates> pieces;
  bool wasInside = false;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const bool isInside = Contains(points[i]);
    const Vector2d point = plane.From(points[i]);
    const Vector2d previous = i > 0 ? plane.From(points[i - 1]) : point;
    if (wasInside) {
      pieces.back().push_back(isInside ? points[i] : borderPoint(previous, point));
    } else if (isInside) {
      pieces.emplace_back();
      if (i > 0) pieces.back().push_back(borderPoint(point, previous));
      pieces.back().push_back(points[i]);
    } else if (i > 0) {
      // At a corner it meets two sides at once. The piece runs as the line does, which may stand for a pipe's flow.
      const auto through = crossings(previous, point);
      const auto fromStart = [&](const Vector2d& crossing) { return Vector2d::Distance(previous, crossing); };
      const auto [first, last] = std::ranges::minmax_element(through, {}, fromStart);
      if (first != last && !first->Equals(*last)) pieces.push_back(ToCoordinates({*first, *last}));
    }
    wasInside = isInside;
  }
  return pieces;
}

std::vector<GeoBoundingBox::Coordinates> GeoBoundingBox::GetPolygonSegments(const Coordinates& polygon) const {
  constexpr std::size_t SMALLEST_POLYGON = 3;
  if (polygon.size() < SMALLEST_POLYGON) throw std::invalid_argument("Polygon must have at least 3 points");

  const BoxPlane plane(*this);
  const Polygon clip = plane.Corners();
  Polygon subject;
  for (const GeoCoordinate& vertex : polygon) subject.push_back(plane.From(vertex));
  const auto isSame = [](const Vector2d& a, const Vector2d& b) { return a.Equals(b); };
  if (std::equal(subject.begin(), subject.end(), clip.begin(), clip.end(), isSame)) return {polygon};

  subject = WithoutRepeats(subject);
  // Both outlines must run clockwise to be walked together.
  if (SignedArea(subject) > 0) std::reverse(subject.begin(), subject.end());

  OutlineWalk walk(clip, subject);
  if (!walk.HasCrossings()) {
    const auto inner =
        std::find_if(subject.begin(), subject.end(), [&](const auto& v) { return !IsOnOutline(clip, v); });
    if (inner == subject.end() || IsPointInPolygon(clip, *inner)) return {polygon};
    // Of the box's own points its centre is the safest: the outline may pass a hair from a corner.
    if (IsPointInPolygon(subject, (clip[0] + clip[2]) / 2)) return {ToCoordinates(clip)};
    return {};
  }

  const Polygon cut = CutBySides(clip, subject);
  std::vector<Coordinates> segments;
  if (const auto parts = walk.Parts(); parts && DoAddUp(*parts, cut, clip)) {
    for (const Polygon& part : *parts) segments.push_back(ToCoordinates(part));
  } else if (cut.size() >= SMALLEST_POLYGON) {
    segments.push_back(ToCoordinates(cut));
  }
  return segments;
}

GeoBoundingBox GeoBoundingBox::BBoxFromCoordinate(const GeoCoordinate& coordinate, double radiusMetres) {
  const double latitude = GpsUtils::ConvertToRadians(coordinate.Latitude);
  const double longitude = GpsUtils::ConvertToRadians(coordinate.Longitude);
  const double earthRadius = WGS84EarthRadius(latitude);
  const double latitudes = radiusMetres / earthRadius;
  const double longitudes = radiusMetres / (earthRadius * std::cos(latitude));
  const auto corner = [](double latitudeRadians, double longitudeRadians) {
    constexpr double DEGREES = HALF_TURN / std::numbers::pi;
    return BoxPlane::Back({longitudeRadians * DEGREES, latitudeRadians * DEGREES}).IgnoreAltitude();
  };
  return {corner(latitude - latitudes, longitude - longitudes), corner(latitude + latitudes, longitude + longitudes)};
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
