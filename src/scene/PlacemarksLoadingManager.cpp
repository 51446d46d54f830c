/*
 * Loads the records round a location layer by layer, keeps them in a cache and returns them sorted
 * by distance. BeginLoad() comes first: it fixes the centre and gives the load a number.
 * GetPlacemarks() then requests the layers whose cache is outdated, and reads all wanted layers
 * from the cache. Clipping and sorting run as jobs on copied lists, while the cache is changed
 * outside them. The load numbers put responses and the user's edits in order, so a late response
 * cannot replace newer data.
 */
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

constexpr double CLIPPING_HALF_SIDE = 119;  // metres from the load's centre to each side; shapes are cut there

// At this company's site, placemarks are so close together that they are loaded within a smaller radius.
constexpr std::string_view SMALL_RADIUS_COMPANY = "tovek";

// Returns the shape's vertices with their heights, because clipping interpolates the height at each cut.
template <class Shape>
GeoBoundingBox::Coordinates CoordinatesOf(const Shape& shape, const PlacemarkBaseDataViewModel& record) {
  const std::vector<double> heights = ShownHeights(record, shape);
  GeoBoundingBox::Coordinates coordinates;
  // Runs over the heights, so the shape needs at least as many points as ShownHeights() returns
  // values.
  for (std::size_t i = 0; i < heights.size(); ++i)
    coordinates.emplace_back(shape.Points[i].Latitude, shape.Points[i].Longitude, heights[i]);
  return coordinates;
}

template <class Geometry>
PlacemarkPtr CreatePartRecord(const PlacemarkBaseDataViewModel& record, const GeoBoundingBox::Coordinates& part) {
  const auto geometry = std::make_shared<Geometry>();
  for (const GeoCoordinate& point : part)
    geometry->Points.emplace_back(point.Latitude, point.Longitude, point.Altitude);
  // Only the geometry is replaced. The part keeps the other fields of the record, including the
  // latitude and longitude of the whole.
  auto copy = std::make_shared<PlacemarkBaseDataViewModel>(record.ShallowCopy());
  copy->GeometryType = geometry->GeometryType;
  copy->Geometry = geometry;
  return copy;
}

// Carries the result of the job back to LoadLayers(), which alone writes it to the cache.
// SkippedIds has records without geometry and those that raised an exception.
struct PreparedRecords {
  std::unordered_map<Guid, PlacemarksLoadingManager::Placemarks> Records;  // by layer; clipped and split into parts
  std::unordered_set<Guid> LayersInResponse;                               // layers that have records in the response
  std::vector<std::string> MultiGeometryIds, SkippedIds;
};

// Adds the parts of a record to the list: its points one by one, or its lines or areas, clipped to the box.
void SplitRecordIntoParts(const PlacemarkPtr& record, const GeoBoundingBox& box,
                          PlacemarksLoadingManager::Placemarks& parts) {
  if (record->IsPoint()) {
    // A single point needs no copy and is not clipped, so the list shares the response's record.
    if (record->GeometryType != GeometryType::MultiGeometry) return parts.push_back(record);
    for (const auto& point : record->GetPointGeometry()) {
      const auto pointRecord = std::make_shared<PlacemarkBaseDataViewModel>(record->ShallowCopy());
      pointRecord->GeometryType = GeometryType::Point;
      pointRecord->Geometry = point;
      // The position is also written to the record itself, because DistanceToRecord() and
      // IntersectsBox() read it there for points.
      pointRecord->Latitude = point->Latitude;
      pointRecord->Longitude = point->Longitude;
      pointRecord->Altitude = ShownHeight(*record, *point);
      parts.push_back(pointRecord);
    }
  } else if (record->IsLine()) {
    // One line can give several parts, for example two if it leaves the square and comes back, or
    // none if it lies outside.
    for (const auto& line : record->GetLineGeometry())
      for (const auto& part : box.GetLineSegments(CoordinatesOf(*line, *record)))
        parts.push_back(CreatePartRecord<LineGeometry>(*record, part));
  } else {
    for (const auto& polygon : record->GetPoligonGeometries()) {
      auto ring = CoordinatesOf(*polygon, *record);
      // Clipping gets the ring without its repeated end: A, B, C, A becomes A, B, C. The size
      // check protects empty rings and keeps a single vertex.
      if (ring.size() > 1 && ring.front() == ring.back()) ring.pop_back();
      for (auto part : box.GetPolygonSegments(ring)) {
        // Turns round the direction in which the outline runs, compared with the clipped ring.
        std::reverse(part.begin(), part.end());
        parts.push_back(CreatePartRecord<PolygonGeometry>(*record, part));
      }
    }
  }
}

// Returns the distance in metres to the nearest point of the record. It is approximate, because it is only used for
// sorting.
double DistanceToRecord(const PlacemarkBaseDataViewModel& record, const GeoCoordinate& location) {
  constexpr double METRES_PER_DEGREE = 111320;
  // Degrees of longitude get narrower away from the equator: at a latitude of 60 degrees one is
  // about 55,660 m wide, half of a degree of latitude. The offsets have the location as their
  // origin, so the length of an offset is a distance.
  const double metresPerLongitudeDegree = METRES_PER_DEGREE * std::cos(location.Latitude * std::numbers::pi / 180);
  const auto offsetTo = [&](double latitude, double longitude) {
    return glm::dvec2((longitude - location.Longitude) * metresPerLongitudeDegree,
                      (latitude - location.Latitude) * METRES_PER_DEGREE);
  };
  const auto* line = dynamic_cast<const LineGeometry*>(record.Geometry.get());
  const auto* area = dynamic_cast<const PolygonGeometry*>(record.Geometry.get());
  const std::vector<PointGeometry>* vertices = line ? &line->Points : area ? &area->Points : nullptr;
  // Points and shapes without vertices are measured by the record's own position.
  if (!vertices || vertices->empty()) return glm::length(offsetTo(record.Latitude, record.Longitude));
  // The outline of an area is closed, so its first side starts at the last vertex. A line starts at its first vertex.
  glm::dvec2 segmentStart = offsetTo(vertices->back().Latitude, vertices->back().Longitude);
  // The first pass of the loop then has a segment of length 0, so no side is added between the two
  // ends of the line.
  if (line) segmentStart = offsetTo(vertices->front().Latitude, vertices->front().Longitude);
  double nearestDistance = glm::length(segmentStart);
  for (const PointGeometry& vertex : *vertices) {
    const glm::dvec2 segmentEnd = offsetTo(vertex.Latitude, vertex.Longitude), segment = segmentEnd - segmentStart;
    const double lengthSquared = glm::dot(segment, segment);
    // Finds the point of the segment that is nearest to the origin. From (-3, 4) along (6, 0) the
    // ratio is 18 / 36 = 0.5, which gives the point (0, 4) and the distance 4. Clamping keeps the
    // point between the ends, and equal neighbouring vertices get 0 instead of a division by zero.
    const double ratioAlongSegment =
        lengthSquared > 0 ? std::clamp(-glm::dot(segmentStart, segment) / lengthSquared, 0.0, 1.0) : 0;
    nearestDistance = std::min(nearestDistance, glm::length(segmentStart + segment * ratioAlongSegment));
    segmentStart = segmentEnd;
  }
  return nearestDistance;
}

void SortByDistance(PlacemarksLoadingManager::Placemarks& records, const GeoCoordinate& location) {
  // Each distance is calculated once instead of in every comparison. Records at the same distance
  // keep their order.
  std::vector<std::pair<double, PlacemarkPtr>> recordsByDistance;
  for (PlacemarkPtr& record : records) {
    const double distance = DistanceToRecord(*record, location);
    recordsByDistance.emplace_back(distance, std::move(record));
  }
  std::ranges::stable_sort(recordsByDistance, {}, &std::pair<double, PlacemarkPtr>::first);
  std::ranges::transform(recordsByDistance, records.begin(), [](auto& entry) { return std::move(entry.second); });
}

// True if this part of a record is at least partly inside the box.
bool IntersectsBox(const PlacemarkBaseDataViewModel& part, const GeoBoundingBox& box) {
  if (const auto* line = dynamic_cast<const LineGeometry*>(part.Geometry.get()))
    return !box.GetLineSegments(CoordinatesOf(*line, part)).empty();
  const auto* area = dynamic_cast<const PolygonGeometry*>(part.Geometry.get());
  // With fewer than three vertices there is no surface to clip, so the record's position decides.
  if (area && area->Points.size() > 2) return !box.GetPolygonSegments(CoordinatesOf(*area, part)).empty();
  return box.Contains({part.Latitude, part.Longitude});
}

std::string TeamKey(const std::string& companySlug, const std::string& teamSlug) {
  return companySlug + "/" + teamSlug;
}

ILog& Log() {
  // Created at the first call. The language makes this initialization happen once, even if jobs
  // log from several threads.
  static const LogPtr log = LogManager::GetLogger<PlacemarksLoadingManager>();
  return *log;
}

// Splits the records of a response into their parts, and clips lines and areas to the square round the centre. If the
// response is incomplete, cachedRecords has the old records: those that are missing in the response are added to the
// result. May run on any thread.
PreparedRecords PrepareRecords(const PlacemarksLoadingManager::Placemarks& response,
                               const PlacemarksLoadingManager::Placemarks& cachedRecords, const GeoCoordinate& centre) {
  const GeoBoundingBox clippingBox = GeoBoundingBox::BBoxFromCoordinate(centre, CLIPPING_HALF_SIDE);
  PreparedRecords preparedRecords;
  std::unordered_set<std::string> idsInResponse;
  for (const PlacemarkPtr& record : response) {
    // The ids are needed only to merge cached records, so a complete response avoids the cost of
    // creating them.
    if (!cachedRecords.empty()) idsInResponse.insert(record->UniqueId());
    preparedRecords.LayersInResponse.insert(record->SceneLayer);
    PlacemarksLoadingManager::Placemarks& parts = preparedRecords.Records[record->SceneLayer];
    // An exception affects one record only: its id is reported as skipped, and the loop goes on
    // with the next.
    try {
      if (record->IsGeometryEmpty()) {
        Log().LogWarningFormat("Placemark {0} has no geometry and is left out.", record->UniqueId());
        preparedRecords.SkippedIds.push_back(record->UniqueId());
      } else if (record->IsPoint() || record->IsLine() || record->IsArea()) {
        if (record->GeometryType == GeometryType::MultiGeometry)
          preparedRecords.MultiGeometryIds.push_back(record->UniqueId());
        SplitRecordIntoParts(record, clippingBox, parts);
      } else {
        parts.push_back(record);
      }
    } catch (...) {
      Log().LogException(std::current_exception());
      preparedRecords.SkippedIds.push_back(record->UniqueId());
    }
  }
  // Cached records are already split, so they are added as they are. With A and B in the response
  // and B and C in the cache, the result has A, the new B, and C. A skipped record also counts as
  // present, so its old version does not return.
  for (const PlacemarkPtr& record : cachedRecords)
    if (!idsInResponse.contains(record->UniqueId())) preparedRecords.Records[record->SceneLayer].push_back(record);
  return preparedRecords;
}

}  // namespace

PlacemarksLoadingManager::PlacemarksLoadingManager(CompaniesApiClient companiesApiClient, SessionPtr executionContext)
    : _companiesApiClient(std::move(companiesApiClient)), _sessionProperties(std::move(executionContext)) {}

bool PlacemarksLoadingManager::UsesSmallRadius() const {
  return EqualsIgnoreCase(_sessionProperties->GetProperty<CompanyPtr>("ActiveCompany")->Slug, SMALL_RADIUS_COMPANY);
}

// The request radius must stay larger than the preload radius, so that data is still there when
// the next load starts. At 45 m from the centre the loaded circle reaches 75 m further; with the
// small radii, it is 20 m at a distance of 30 m.
int PlacemarksLoadingManager::GetRequestRadiusMeters() const { return UsesSmallRadius() ? 50 : 120; }
float PlacemarksLoadingManager::GetPreloadRadiusMeters() const { return UsesSmallRadius() ? 30 : 45; }

bool PlacemarksLoadingManager::NeedLoad(const GeoCoordinate& location) const {
  return GpsUtils::GetDistance(_newestLoadCentre, location) > double(GetPreloadRadiusMeters());
}

SceneLoad PlacemarksLoadingManager::BeginLoad(const std::string& companySlug, const std::string& teamSlug,
                                              const GeoCoordinate& location) {
  const std::string teamKey = TeamKey(companySlug, teamSlug);
  // Another team's records must not be shown, so the cache is emptied. The centre moves only for a
  // new team or after NeedLoad() reports enough distance: a load 20 m away keeps the old centre,
  // and layers cached for it still count as loaded. The stored key changes last, because both
  // conditions compare with the old one.
  if (teamKey != _cachedTeamKey) _cache.clear();
  if (teamKey != _cachedTeamKey || NeedLoad(location)) _newestLoadCentre = location;
  _cachedTeamKey = teamKey;
  return {++_newestLoadNumber, companySlug, teamSlug, _newestLoadCentre, nullptr};
}

// ---- the cache ----

bool PlacemarksLoadingManager::IsLayerLoaded(const Guid& layer) const {
  const auto cachedLayer = _cache.find(layer);
  // The load must be newer than the last invalidation. If the user edits a record during load 7,
  // the response to load 7 does not make the layer count as loaded, but that to load 8 does.
  return cachedLayer != _cache.end() && cachedLayer->second.Centre == _newestLoadCentre &&
         cachedLayer->second.LoadNumber > cachedLayer->second.InvalidatedAtLoad;
}

bool PlacemarksLoadingManager::IsCacheUpToDate(const Guid& layer) const {
  // IsLayerLoaded() is checked first, so at() finds the layer.
  return IsLayerLoaded(layer) && !PlacemarkApiFacade::IsRecordOutOfDate(_cache.at(layer).LoadedAt);
}

bool PlacemarksLoadingManager::IsLayerMissingInResponse(const Guid& layer) const {
  const auto cachedLayer = _cache.find(layer);
  return cachedLayer != _cache.end() && cachedLayer->second.IsLayerMissingInResponse;
}

// True if everything within the preload radius of the location lies in the circle requested for
// the cached centre. With 120 m and 45 m, the location may be up to 75 m from that centre. A layer
// without a complete response has no centre and gives false. Age and invalidation are not checked.
bool PlacemarksLoadingManager::IsLayerCachedAround(const Guid& layer, const GeoCoordinate& location) const {
  const auto cachedLayer = _cache.find(layer);
  return cachedLayer != _cache.end() && cachedLayer->second.Centre &&
         GpsUtils::GetDistance(*cachedLayer->second.Centre, location) + double(GetPreloadRadiusMeters()) <=
             GetRequestRadiusMeters();
}

void PlacemarksLoadingManager::CacheRecord(const PlacemarkPtr& record) {
  // Takes out all parts with the same id, so that the new record does not appear twice, and also
  // notes the edit.
  Remove(*record);
  _cache[record->SceneLayer].Records.push_back(record);
}

void PlacemarksLoadingManager::Remove(const PlacemarkBaseDataViewModel& record) {
  const std::string id = record.UniqueId();
  std::erase_if(_cache[record.SceneLayer].Records, [&](const PlacemarkPtr& part) { return part->UniqueId() == id; });
  // Remembers the edit, so that CacheResponse() does not bring back the old version from a request
  // that was already under way.
  _userChangeLoadNumbers[id] = _newestLoadNumber;
  InvalidateLayer(record.SceneLayer);
}

void PlacemarksLoadingManager::InvalidateLayer(const Guid& layer) {
  _cache[layer].InvalidatedAtLoad = _newestLoadNumber;
}

bool PlacemarksLoadingManager::WasRecordEditedSince(const PlacemarkBaseDataViewModel& record, int loadNumber) const {
  if (_userChangeLoadNumbers.empty()) return false;  // saves time, because creating the id is slow
  const auto userChange = _userChangeLoadNumbers.find(record.UniqueId());
  // An edit during load 5 is stored with the number 5. The response to load 5 may lack the edit,
  // so it counts as older; load 6 began after it.
  return userChange != _userChangeLoadNumbers.end() && userChange->second >= loadNumber;
}

void PlacemarksLoadingManager::CacheResponse(const SceneLoad& load, const Guid& layer, Placemarks records,
                                             bool isResponseComplete, bool isLayerMissingInResponse) {
  CachedLayer& cachedLayer = _cache[layer];
  // Responses can arrive out of order, and one from an earlier load must not replace a later one.
  if (load.LoadNumber < cachedLayer.LoadNumber) return;
  const auto wasEditedByUser = [&](const PlacemarkPtr& record) {
    return WasRecordEditedSince(*record, load.LoadNumber);
  };
  // For edited records the cache wins over the response. A record that the user removed is in
  // neither list afterwards, so it stays away. The cached versions must be copied before the list
  // is replaced.
  std::erase_if(records, wasEditedByUser);
  std::ranges::copy_if(cachedLayer.Records, std::back_inserter(records), wasEditedByUser);
  cachedLayer.Records = std::move(records);
  cachedLayer.LoadNumber = load.LoadNumber;
  cachedLayer.LoadedAt = Moment::Now();
  cachedLayer.IsLayerMissingInResponse = isLayerMissingInResponse;
  // An incomplete response leaves the old centre and marks the layer as invalid, so that it is
  // requested again. The maximum keeps a later invalidation: if load 7 is incomplete but the user
  // made an edit during load 8, the value stays 8.
  if (isResponseComplete)
    cachedLayer.Centre = load.Centre;
  else
    cachedLayer.InvalidatedAtLoad = std::max(cachedLayer.InvalidatedAtLoad, load.LoadNumber);
}

// ---- requests ----

RoutineOf<PlacemarksLoadingManager::Placemarks> PlacemarksLoadingManager::GetPlacemarks(SceneLoad load,
                                                                                        std::vector<Guid> layers,
                                                                                        bool isQuiet) {
  std::vector<Guid> outdatedLayers;
  std::ranges::copy_if(layers, std::back_inserter(outdatedLayers),
                       [&](const Guid& layer) { return !IsCacheUpToDate(layer); });
  if (!outdatedLayers.empty()) {
    // If the layers are merely too old, they are refreshed quietly, as there is already something
    // to show.
    const bool areLayersLoaded =
        std::ranges::all_of(outdatedLayers, [&](const Guid& layer) { return IsLayerLoaded(layer); });
    const Routine loading = LoadLayers(load, outdatedLayers, isQuiet || areLayersLoaded);
    co_yield loading;
  }
  const auto cacheQuery = AsTask(GetCachedPlacemarks(load, layers));
  co_yield cacheQuery.Run();
  co_yield cacheQuery.Result();
}

RoutineOf<PlacemarksLoadingManager::Placemarks> PlacemarksLoadingManager::GetCachedPlacemarks(
    SceneLoad load, std::vector<Guid> layers) const {
  Placemarks records, recordsFromOtherCentres;
  for (const Guid& layer : layers) {
    const auto cachedLayer = _cache.find(layer);
    if (cachedLayer == _cache.end()) continue;
    // Layers cached for this centre are taken whole. Those from another centre, or without one,
    // may have records outside the square and are tested in the job.
    Placemarks& targetRecords = cachedLayer->second.Centre == load.Centre ? records : recordsFromOtherCentres;
    targetRecords.insert(targetRecords.end(), cachedLayer->second.Records.begin(), cachedLayer->second.Records.end());
  }
  // The job has its own lists of pointers, so the cache may change while it runs.
  const auto sortingJob =
      RunJob([records = std::move(records), recordsFromOtherCentres, centre = load.Centre]() mutable {
        const GeoBoundingBox clippingBox = GeoBoundingBox::BBoxFromCoordinate(centre, CLIPPING_HALF_SIDE);
        std::ranges::copy_if(recordsFromOtherCentres, std::back_inserter(records),
                             [&](const PlacemarkPtr& record) { return IntersectsBox(*record, clippingBox); });
        SortByDistance(records, centre);
        return std::move(records);
      });
  co_yield Operation(sortingJob);
  co_yield sortingJob->Result();
}

// Takes its arguments by value, because the routine goes on after waiting, when the caller's
// variables may be gone.
Routine PlacemarksLoadingManager::LoadLayers(SceneLoad load, std::vector<Guid> layers, bool isQuiet) {
  const auto search = AsTask(SearchPlacemarks(load, layers, isQuiet));
  co_yield search.Run();
  const PlacemarksSearchResultPtr response = search.Result();
  _symbolsCache.AddSymbols(response->Symbols);
  // The response is incomplete if some data sources were not available.
  const bool isResponseComplete = response->Status == PlacemarksSearchStatus::Success;
  // Stays empty for a complete response, so records that are missing there disappear from the
  // cache.
  Placemarks cachedRecords;
  for (const Guid& layer : layers)
    if (!isResponseComplete)
      cachedRecords.insert(cachedRecords.end(), _cache[layer].Records.begin(), _cache[layer].Records.end());
  // Clips the shapes on another thread, as an outline may cross the edge of the loaded square thousands of times.
  const auto preparingJob = RunJob([response, cachedRecords, centre = load.Centre] {
    return PrepareRecords(response->PlacemarkBaseDataList, cachedRecords, centre);
  });
  co_yield Operation(preparingJob);
  PreparedRecords preparedRecords = preparingJob->Result();
  WarnAboutMissingRecords(preparedRecords.SkippedIds);
  _multiGeometryIds.insert(preparedRecords.MultiGeometryIds.begin(), preparedRecords.MultiGeometryIds.end());
  // Checked after the last wait, because BeginLoad() may have changed the team and emptied the
  // cache during any of them.
  if (TeamKey(load.CompanySlug, load.TeamSlug) != _cachedTeamKey) co_return;  // ignores responses for the previous team
  // Layers without records are stored too, with an empty list. After a complete response they can
  // thus count as loaded and are not requested again at once.
  for (const Guid& layer : layers)
    CacheResponse(load, layer, std::move(preparedRecords.Records[layer]), isResponseComplete,
                  !preparedRecords.LayersInResponse.contains(layer));
}

RoutineOf<PlacemarksSearchResultPtr> PlacemarksLoadingManager::SearchPlacemarks(SceneLoad load,
                                                                                std::vector<Guid> layers,
                                                                                bool isQuiet) {
  PlacemarkSearchInRadiusRequest searchRequest;
  searchRequest.Latitude = load.Centre.Latitude;
  searchRequest.Longitude = load.Centre.Longitude;
  searchRequest.RadiusInMeters = GetRequestRadiusMeters();
  // This list is a copy of its own, so LoadLayers() still has the layers when it stores the
  // response.
  searchRequest.Layers = std::move(layers);
  searchRequest.Size = PlacemarkSize::Base;
  searchRequest.IncludeSymbols = true;
  auto request = _companiesApiClient.GetPlacemarksInRadiusDelayed(load.CompanySlug, load.TeamSlug, searchRequest);
  return isQuiet ? std::move(request) : SearchAndNotifyUser(std::move(request));
}

bool PlacemarksLoadingManager::IsSymbolExists(const std::string& gisSymbol) const {
  // A blank key counts as missing. Trimming serves only this check; the search uses the key as
  // given.
  return !Trim(gisSymbol).empty() && _symbolsCache.ContainsKey(gisSymbol);
}

// Returns null for an unknown symbol, so the caller must be ready for that.
TexturePtr PlacemarksLoadingManager::GetPlacemarkSymbol(const std::string& gisSymbol) const {
  if (IsSymbolExists(gisSymbol)) return _symbolsCache.at(gisSymbol);
  WriteLog(LogKind::Warning, "GIS symbol with key " + gisSymbol + " doesn`t exists");
  return nullptr;
}

}  // namespace plom
