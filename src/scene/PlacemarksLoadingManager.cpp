#include "PlacemarksLoadingManager.h"

#include <numbers>

#include "EngineLog.h"
#include "GeoBoundingBox.h"
#include "GpsUtils.h"
#include "Jobs.h"
#include "LogManager.h"
#include "PlacemarksRequestNotificationsDecorator.h"
#include "ShownHeights.h"
#include "Text.h"

namespace plom {
namespace {

constexpr double CLIPPING_HALF_SIDE = 119;  // metres

// Where placemarks stand so close that less of them is shown.
constexpr std::string_view SMALL_SITE_COMPANY = "tovek";

// Each corner has its height before anything is cut between them.
template <class Shape>
GeoBoundingBox::Coordinates CoordinatesOf(const Shape& shape, const PlacemarkBaseDataViewModel& record) {
  const std::vector<double> heights = ShownHeights(record, shape);
  GeoBoundingBox::Coordinates coordinates;
  for (std::size_t i = 0; i < heights.size(); ++i)
    coordinates.emplace_back(shape.Points[i].Latitude, shape.Points[i].Longitude, heights[i]);
  return coordinates;
}

template <class Geometry>
PlacemarkPtr WithPart(const PlacemarkBaseDataViewModel& record, const GeoBoundingBox::Coordinates& part) {
  const auto geometry = std::make_shared<Geometry>();
  for (const GeoCoordinate& point : part)
    geometry->Points.emplace_back(point.Latitude, point.Longitude, point.Altitude);
  auto copy = std::make_shared<PlacemarkBaseDataViewModel>(record.ShallowCopy());
  copy->GeometryType = geometry->GeometryType;
  copy->Geometry = geometry;
  return copy;
}

struct Prepared {
  PlacemarksLoadingManager::Placemarks Records;
  std::vector<std::string> MultiGeometryIds, LeftOut;
};

void Split(const PlacemarkPtr& record, const GeoBoundingBox& box, PlacemarksLoadingManager::Placemarks& parts) {
  if (record->IsPoint()) {
    if (record->GeometryType != GeometryType::MultiGeometry) return parts.push_back(record);
    for (const auto& point : record->GetPointGeometry()) {
      const auto single = std::make_shared<PlacemarkBaseDataViewModel>(record->ShallowCopy());
      single->GeometryType = GeometryType::Point;
      single->Geometry = point;
      single->Latitude = point->Latitude;
      single->Longitude = point->Longitude;
      single->Altitude = ShownHeight(*record, *point);
      parts.push_back(single);
    }
  } else if (record->IsLine()) {
    for (const auto& line : record->GetLineGeometry())
      for (const auto& part : box.GetLineSegments(CoordinatesOf(*line, *record)))
        parts.push_back(WithPart<LineGeometry>(*record, part));
  } else {
    for (const auto& polygon : record->GetPoligonGeometries()) {
      auto ring = CoordinatesOf(*polygon, *record);
      if (ring.size() > 1 && ring.front() == ring.back()) ring.pop_back();
      for (auto part : box.GetPolygonSegments(ring)) {
        std::reverse(part.begin(), part.end());
        parts.push_back(WithPart<PolygonGeometry>(*record, part));
      }
    }
  }
}

// Metres from the place to the nearest stretch, as exact as an order needs.
double DistanceTo(const PlacemarkBaseDataViewModel& record, const GeoCoordinate& place) {
  constexpr double METRES_A_DEGREE = 111320;
  const double shrunk = METRES_A_DEGREE * std::cos(place.Latitude * std::numbers::pi / 180);
  const auto offset = [&](double latitude, double longitude) {
    return glm::dvec2((longitude - place.Longitude) * shrunk, (latitude - place.Latitude) * METRES_A_DEGREE);
  };
  const auto* line = dynamic_cast<const LineGeometry*>(record.Geometry.get());
  const auto* area = dynamic_cast<const PolygonGeometry*>(record.Geometry.get());
  const std::vector<PointGeometry>* corners = line ? &line->Points : area ? &area->Points : nullptr;
  if (!corners || corners->empty()) return glm::length(offset(record.Latitude, record.Longitude));
  glm::dvec2 from = offset(corners->back().Latitude, corners->back().Longitude);  // of an area, whose outline closes
  if (line) from = offset(corners->front().Latitude, corners->front().Longitude);
  double nearest = glm::length(from);
  for (const PointGeometry& corner : *corners) {
    const glm::dvec2 to = offset(corner.Latitude, corner.Longitude), way = to - from;
    const double square = glm::dot(way, way);
    const double share = square > 0 ? std::clamp(-glm::dot(from, way) / square, 0.0, 1.0) : 0;
    nearest = std::min(nearest, glm::length(from + way * share));
    from = to;
  }
  return nearest;
}

void SortByDistance(PlacemarksLoadingManager::Placemarks& records, const GeoCoordinate& place) {
  std::vector<std::pair<double, PlacemarkPtr>> sorted;
  for (PlacemarkPtr& record : records) {
    const double distance = DistanceTo(*record, place);
    sorted.emplace_back(distance, std::move(record));
  }
  std::ranges::stable_sort(sorted, {}, &std::pair<double, PlacemarkPtr>::first);
  std::ranges::transform(sorted, records.begin(), [](auto& entry) { return std::move(entry.second); });
}

// Of a part of a record, as it stands.
bool ReachesInto(const PlacemarkBaseDataViewModel& part, const GeoBoundingBox& box) {
  if (const auto* line = dynamic_cast<const LineGeometry*>(part.Geometry.get()))
    return !box.GetLineSegments(CoordinatesOf(*line, part)).empty();
  const auto* area = dynamic_cast<const PolygonGeometry*>(part.Geometry.get());
  if (area && area->Points.size() > 2) return !box.GetPolygonSegments(CoordinatesOf(*area, part)).empty();
  return box.Contains({part.Latitude, part.Longitude});
}

std::string TeamOf(const std::string& companySlug, const std::string& teamSlug) { return companySlug + "/" + teamSlug; }

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<PlacemarksLoadingManager>();
  return *log;
}

// On any thread.
Prepared Prepare(const PlacemarksLoadingManager::Placemarks& records, const GeoCoordinate& location) {
  const GeoBoundingBox box = GeoBoundingBox::BBoxFromCoordinate(location, CLIPPING_HALF_SIDE);
  Prepared prepared;
  PlacemarksLoadingManager::Placemarks& parts = prepared.Records;
  for (const PlacemarkPtr& record : records) {
    try {
      if (record->IsShapeless()) {
        Log().LogWarningFormat("Placemark {0} has no geometry and is left out.", record->UniqueId());
        prepared.LeftOut.push_back(record->UniqueId());
      } else if (record->IsPoint() || record->IsLine() || record->IsArea()) {
        if (record->GeometryType == GeometryType::MultiGeometry)
          prepared.MultiGeometryIds.push_back(record->UniqueId());
        Split(record, box, parts);
      } else {
        parts.push_back(record);
      }
    } catch (...) {
      Log().LogException(std::current_exception());
      prepared.LeftOut.push_back(record->UniqueId());
    }
  }
  SortByDistance(parts, location);
  return prepared;
}

}  // namespace

PlacemarksLoadingManager::PlacemarksLoadingManager(CompaniesApiClient companiesApiClient, SessionPtr executionContext)
    : _companiesApiClient(std::move(companiesApiClient)), _session(std::move(executionContext)) {}

bool PlacemarksLoadingManager::IsSmallSite() const {
  return EqualsIgnoreCase(_session->GetProperty<CompanyPtr>("ActiveCompany")->Slug, SMALL_SITE_COMPANY);
}

int PlacemarksLoadingManager::GetRequestRadiusMeters() const { return IsSmallSite() ? 50 : 120; }
float PlacemarksLoadingManager::GetPreloadRadiusMeters() const { return IsSmallSite() ? 30 : 45; }

bool PlacemarksLoadingManager::NeedLoad(const GeoCoordinate& location) const {
  return GpsUtils::GetDistance(_loadCenter, location) > double(GetPreloadRadiusMeters());
}

bool PlacemarksLoadingManager::StartsAnew(const std::string& team, const GeoCoordinate& location) const {
  return NeedLoad(location) || team != _loadTeam;
}

GeoCoordinate PlacemarksLoadingManager::CentreFor(const std::string& companySlug, const std::string& teamSlug,
                                                  const GeoCoordinate& location) const {
  return StartsAnew(TeamOf(companySlug, teamSlug), location) ? location : _loadCenter;
}

RoutineOf<PlacemarksLoadingManager::Placemarks> PlacemarksLoadingManager::GetPlacemarks(
    std::string companySlug, std::string teamSlug, GeoCoordinate location, std::vector<Guid> layers, bool isQuiet) {
  const int loadNumber = ++_loadNumber;
  const std::string team = TeamOf(companySlug, teamSlug);
  const bool startsAnew = StartsAnew(team, location);
  const GeoCoordinate centre = startsAnew ? location : _loadCenter;
  Placemarks result;
  std::vector<Guid> missing;
  for (const Guid& layer : layers) {
    const auto cached = _cache.find(layer);
    if (startsAnew || cached == _cache.end())
      missing.push_back(layer);
    else
      result.insert(result.end(), cached->second.begin(), cached->second.end());
  }
  const auto searching = AsTask(Search(companySlug, teamSlug, centre, missing, isQuiet));
  co_yield searching.Run();
  const Found found = searching.Result();
  // An outline may cross the square thousands of times: that takes longer than a frame.
  const auto preparing = RunJob([records = found.Records, location] { return Prepare(records, location); });
  co_yield Operation(preparing);
  const Prepared prepared = preparing->Result();
  TellLeftOut(prepared.LeftOut);
  const Placemarks& fetched = prepared.Records;
  _multiGeometryIds.insert(prepared.MultiGeometryIds.begin(), prepared.MultiGeometryIds.end());

  if (startsAnew && loadNumber > _centreLoadNumber) {
    _centreLoadNumber = loadNumber;
    if (centre != _loadCenter || team != _loadTeam) _cache.clear();
    _loadCenter = centre;
    _loadTeam = team;
  }
  if (found.IsWhole && centre == _loadCenter && team == _loadTeam) {
    std::unordered_map<Guid, Placemarks> byLayer;
    for (const Guid& layer : missing) byLayer[layer];  // also those without any
    for (const PlacemarkPtr& placemark : fetched) byLayer[placemark->SceneLayer].push_back(placemark);
    for (auto& [layer, placemarks] : byLayer)
      if (_invalidations[layer] < loadNumber) _cache.insert_or_assign(layer, std::move(placemarks));
  }
  result.insert(result.end(), fetched.begin(), fetched.end());
  co_yield std::move(result);
}

void PlacemarksLoadingManager::InvalidateCacheForLayer(const Guid& layer) {
  _cache.erase(layer);
  _invalidations[layer] = _loadNumber;
}

RoutineOf<PlacemarksLoadingManager::Found> PlacemarksLoadingManager::Search(std::string companySlug,
                                                                            std::string teamSlug, GeoCoordinate centre,
                                                                            std::vector<Guid> layers, bool isQuiet) {
  if (layers.empty()) {
    co_yield Found();
    co_return;
  }
  PlacemarkSearchInRadiusRequest search;
  search.Latitude = centre.Latitude;
  search.Longitude = centre.Longitude;
  search.RadiusInMeters = GetRequestRadiusMeters();
  search.Layers = std::move(layers);
  search.Size = PlacemarkSize::Base;
  search.IncludeSymbols = true;
  auto request = _companiesApiClient.GetPlacemarksInRadiusDelayed(companySlug, teamSlug, search);
  const auto searching = AsTask(isQuiet ? std::move(request) : SearchAndTell(std::move(request)));
  co_yield searching.Run();
  const PlacemarksSearchResultPtr answer = searching.Result();
  _symbolsCache.AddSymbols(answer->Symbols);
  Found found{answer->PlacemarkBaseDataList, answer->Status == PlacemarksSearchStatus::Success};
  co_yield std::move(found);
}

PlacemarksLoadingManager::Placemarks PlacemarksLoadingManager::FindLeftOut(const Placemarks& standing,
                                                                           const Placemarks& answer,
                                                                           const GeoCoordinate& location) {
  std::unordered_set<std::string> answered;
  for (const PlacemarkPtr& record : answer) answered.insert(record->UniqueId());
  const GeoBoundingBox box = GeoBoundingBox::BBoxFromCoordinate(location, CLIPPING_HALF_SIDE);
  Placemarks leftOut;
  for (const PlacemarkPtr& record : standing)
    if (!answered.contains(record->UniqueId()) && ReachesInto(*record, box)) leftOut.push_back(record);
  return leftOut;
}

bool PlacemarksLoadingManager::IsSymbolExists(const std::string& gisSymbol) const {
  return !Trim(gisSymbol).empty() && _symbolsCache.ContainsKey(gisSymbol);
}

TexturePtr PlacemarksLoadingManager::GetPlacemarkSymbol(const std::string& gisSymbol) const {
  if (IsSymbolExists(gisSymbol)) return _symbolsCache.at(gisSymbol);
  WriteLog(LogKind::Warning, "GIS symbol with key " + gisSymbol + " doesn`t exists");
  return nullptr;
}

}  // namespace plom
