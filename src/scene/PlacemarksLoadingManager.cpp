#include "PlacemarksLoadingManager.h"

#include <numbers>

#include "EngineLog.h"
#include "GeoBoundingBox.h"
#include "GpsUtils.h"
#include "Jobs.h"
#include "LogManager.h"
#include "PlacemarkApiFacade.h"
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
  std::unordered_map<Guid, PlacemarksLoadingManager::Placemarks> Records;  // by layer
  std::unordered_set<Guid> Answered;  // the layers of which the answer holds something
  std::vector<std::string> MultiGeometryIds, SkippedIds;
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

// An answer's records as their parts within reach. What it leaves out that is not whole is kept as it was known. On any
// thread.
Prepared Prepare(const PlacemarksLoadingManager::Placemarks& answer, const PlacemarksLoadingManager::Placemarks& known,
                 const GeoCoordinate& centre) {
  const GeoBoundingBox box = GeoBoundingBox::BBoxFromCoordinate(centre, CLIPPING_HALF_SIDE);
  Prepared prepared;
  std::unordered_set<std::string> answered;
  for (const PlacemarkPtr& record : answer) {
    if (!known.empty()) answered.insert(record->UniqueId());
    prepared.Answered.insert(record->SceneLayer);
    PlacemarksLoadingManager::Placemarks& parts = prepared.Records[record->SceneLayer];
    try {
      if (record->IsGeometryEmpty()) {
        Log().LogWarningFormat("Placemark {0} has no geometry and is left out.", record->UniqueId());
        prepared.SkippedIds.push_back(record->UniqueId());
      } else if (record->IsPoint() || record->IsLine() || record->IsArea()) {
        if (record->GeometryType == GeometryType::MultiGeometry)
          prepared.MultiGeometryIds.push_back(record->UniqueId());
        Split(record, box, parts);
      } else {
        parts.push_back(record);
      }
    } catch (...) {
      Log().LogException(std::current_exception());
      prepared.SkippedIds.push_back(record->UniqueId());
    }
  }
  for (const PlacemarkPtr& record : known)
    if (!answered.contains(record->UniqueId())) prepared.Records[record->SceneLayer].push_back(record);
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
  return GpsUtils::GetDistance(_centre, location) > double(GetPreloadRadiusMeters());
}

SceneLoad PlacemarksLoadingManager::Begin(const std::string& companySlug, const std::string& teamSlug,
                                          const GeoCoordinate& location) {
  const std::string team = TeamOf(companySlug, teamSlug);
  if (team != _team) _known.clear();
  if (team != _team || NeedLoad(location)) _centre = location;
  _team = team;
  return {++_newestLoad, companySlug, teamSlug, _centre, nullptr};
}

// ---- what is known ----

bool PlacemarksLoadingManager::IsRead(const Guid& layer) const {
  const auto known = _known.find(layer);
  return known != _known.end() && known->second.Centre == _centre && known->second.ReadBy > known->second.InvalidatedAt;
}

bool PlacemarksLoadingManager::IsCacheUpToDate(const Guid& layer) const {
  return IsRead(layer) && !PlacemarkApiFacade::IsOutOfDate(_known.at(layer).ReadAt);
}

bool PlacemarksLoadingManager::IsMissingInResponse(const Guid& layer) const {
  const auto known = _known.find(layer);
  return known != _known.end() && known->second.IsMissingInResponse;
}

bool PlacemarksLoadingManager::IsCachedAround(const Guid& layer, const GeoCoordinate& place) const {
  const auto known = _known.find(layer);
  return known != _known.end() && known->second.Centre &&
         GpsUtils::GetDistance(*known->second.Centre, place) + double(GetPreloadRadiusMeters()) <=
             GetRequestRadiusMeters();
}

void PlacemarksLoadingManager::Put(const PlacemarkPtr& record) {
  Remove(*record);
  _known[record->SceneLayer].Records.push_back(record);
}

void PlacemarksLoadingManager::Remove(const PlacemarkBaseDataViewModel& record) {
  const std::string id = record.UniqueId();
  std::erase_if(_known[record.SceneLayer].Records, [&](const PlacemarkPtr& part) { return part->UniqueId() == id; });
  _changes[id] = _newestLoad;
  Invalidate(record.SceneLayer);
}

void PlacemarksLoadingManager::Invalidate(const Guid& layer) { _known[layer].InvalidatedAt = _newestLoad; }

bool PlacemarksLoadingManager::HasChangedSince(const PlacemarkBaseDataViewModel& record, int loadNumber) const {
  if (_changes.empty()) return false;  // as for nearly everyone
  const auto changed = _changes.find(record.UniqueId());
  return changed != _changes.end() && changed->second >= loadNumber;
}

void PlacemarksLoadingManager::Keep(const SceneLoad& load, const Guid& layer, Placemarks records, bool isWhole,
                                    bool isSilent) {
  Known& known = _known[layer];
  if (load.Number < known.ReadBy) return;
  const auto isTheUsers = [&](const PlacemarkPtr& record) { return HasChangedSince(*record, load.Number); };
  std::erase_if(records, isTheUsers);
  std::ranges::copy_if(known.Records, std::back_inserter(records), isTheUsers);
  known.Records = std::move(records);
  known.ReadBy = load.Number;
  known.ReadAt = Moment::Now();
  known.IsMissingInResponse = isSilent;
  if (isWhole)
    known.Centre = load.Centre;
  else
    known.InvalidatedAt = std::max(known.InvalidatedAt, load.Number);
}

// ---- reading ----

RoutineOf<PlacemarksLoadingManager::Placemarks> PlacemarksLoadingManager::GetPlacemarks(SceneLoad load,
                                                                                        std::vector<Guid> layers,
                                                                                        bool isQuiet) {
  std::vector<Guid> doubtful;
  std::ranges::copy_if(layers, std::back_inserter(doubtful),
                       [&](const Guid& layer) { return !IsCacheUpToDate(layer); });
  if (!doubtful.empty()) {
    const bool isNews = !std::ranges::all_of(doubtful, [&](const Guid& layer) { return IsRead(layer); });
    const Routine reading = Read(load, doubtful, isQuiet || !isNews);
    co_yield reading;
  }
  const auto finding = AsTask(GetCachedPlacemarks(load, layers));
  co_yield finding.Run();
  co_yield finding.Result();
}

RoutineOf<PlacemarksLoadingManager::Placemarks> PlacemarksLoadingManager::GetCachedPlacemarks(
    SceneLoad load, std::vector<Guid> layers) const {
  Placemarks records, elsewhere;
  for (const Guid& layer : layers) {
    const auto known = _known.find(layer);
    if (known == _known.end()) continue;
    Placemarks& all = known->second.Centre == load.Centre ? records : elsewhere;
    all.insert(all.end(), known->second.Records.begin(), known->second.Records.end());
  }
  const auto sorting = RunJob([records = std::move(records), elsewhere, centre = load.Centre]() mutable {
    const GeoBoundingBox box = GeoBoundingBox::BBoxFromCoordinate(centre, CLIPPING_HALF_SIDE);
    std::ranges::copy_if(elsewhere, std::back_inserter(records),
                         [&](const PlacemarkPtr& record) { return ReachesInto(*record, box); });
    SortByDistance(records, centre);
    return std::move(records);
  });
  co_yield Operation(sorting);
  co_yield sorting->Result();
}

Routine PlacemarksLoadingManager::Read(SceneLoad load, std::vector<Guid> layers, bool isQuiet) {
  const auto searching = AsTask(Search(load, layers, isQuiet));
  co_yield searching.Run();
  const PlacemarksSearchResultPtr answer = searching.Result();
  _symbolsCache.AddSymbols(answer->Symbols);
  const bool isWhole = answer->Status == PlacemarksSearchStatus::Success;  // else some of their sources were away
  Placemarks known;
  for (const Guid& layer : layers)
    if (!isWhole) known.insert(known.end(), _known[layer].Records.begin(), _known[layer].Records.end());
  // An outline may cross the square thousands of times: that takes longer than a frame.
  const auto preparing =
      RunJob([answer, known, centre = load.Centre] { return Prepare(answer->PlacemarkBaseDataList, known, centre); });
  co_yield Operation(preparing);
  Prepared prepared = preparing->Result();
  WarnAboutMissingRecords(prepared.SkippedIds);
  _multiGeometryIds.insert(prepared.MultiGeometryIds.begin(), prepared.MultiGeometryIds.end());
  if (TeamOf(load.CompanySlug, load.TeamSlug) != _team) co_return;  // its answer is nobody's business any more
  for (const Guid& layer : layers)
    Keep(load, layer, std::move(prepared.Records[layer]), isWhole, !prepared.Answered.contains(layer));
}

RoutineOf<PlacemarksSearchResultPtr> PlacemarksLoadingManager::Search(SceneLoad load, std::vector<Guid> layers,
                                                                      bool isQuiet) {
  PlacemarkSearchInRadiusRequest search;
  search.Latitude = load.Centre.Latitude;
  search.Longitude = load.Centre.Longitude;
  search.RadiusInMeters = GetRequestRadiusMeters();
  search.Layers = std::move(layers);
  search.Size = PlacemarkSize::Base;
  search.IncludeSymbols = true;
  auto request = _companiesApiClient.GetPlacemarksInRadiusDelayed(load.CompanySlug, load.TeamSlug, search);
  return isQuiet ? std::move(request) : SearchWithMessages(std::move(request));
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
