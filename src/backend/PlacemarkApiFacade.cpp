/*
 * Loads, creates, edits and deletes placemark records, and caches records and images in memory.
 * The public methods form a record key and start a static routine of SharedState, which holds the
 * clients and both caches. Edits and deletions go through SendRecordChange, which notes when a
 * change was sent and whether its outcome is known. GetRecord relies on these notes: it rejects
 * cached records that a late change could have made outdated, and loads again if a change finished
 * meanwhile.
 */
#include "PlacemarkApiFacade.h"

#include "LogManager.h"
#include "PlacedGeometry.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr double CACHE_LIFE_SECONDS = 3000;
constexpr double MAX_STORAGE_DELAY_SECONDS = 120;  // how long after a timeout the server may still store a change
// Two images of 4000 × 2000 pixels fit exactly. Adding another one removes the least recently
// used.
constexpr std::size_t MAX_CACHED_PIXELS = 16'000'000;

// The width is converted before the multiplication, so a large image cannot overflow int: 50,000 ×
// 50,000 is 2.5 billion.
std::size_t PixelCountOf(const Texture& image) { return static_cast<std::size_t>(image.Width()) * image.Height(); }

// GetPlacemark uses this directly and the change methods use it through RecordKeyOf. Both must
// give the same key, or edits would miss the cached record.
std::string FormPlacemarkUniqueKey(const std::string& companySlug, const std::string& teamSlug,
                                   const std::string& dataSourceSlug, const std::string& placemarkId) {
  return companySlug + "-" + teamSlug + "-" + dataSourceSlug + "-" + placemarkId;
}

std::string RecordKeyOf(const FeatureLayerAddress& layer, const std::string& placemarkId) {
  return FormPlacemarkUniqueKey(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

// Writes the geometry of a new or moved object to its record. If the types differ, the record keeps its old geometry. A
// point also sets the record's latitude, longitude and altitude, even if the types differ.
void UpdatePosition(PlacemarkFullDataViewModel& placemark, const GeometryDtoPtr& geometry) {
  // The cast gives null for a missing geometry as well as for one that is not a point, so both
  // skip this block.
  if (const auto* point = dynamic_cast<const PointDto*>(geometry.get())) {
    const NewPosition& position = point->GeoCoordinate;
    placemark.Latitude = position.Lat;
    placemark.Longitude = position.Long;
    placemark.Altitude = position.AltOrNull.value_or(0);
  }
  const GeometryPtr newGeometry = ToGeometry(geometry);
  // Replaces the pointer and leaves the old geometry object untouched, so whoever still holds that
  // object sees no change.
  if (newGeometry && newGeometry->GeometryType == placemark.GeometryType) placemark.Geometry = newGeometry;
}

// Returns the altitude of a point. Returns 0 for a point without altitude, and for all other geometries.
double PointAltitudeOf(const GeometryPtr& geometry) {
  const auto* point = dynamic_cast<const PointGeometry*>(geometry.get());
  return point ? point->Altitude.value_or(0) : 0;
}

// Loads a record. If the server responds that the record is not found, requests its team as a check:
// - If the team exists or is forbidden, the record has been deleted. Throws RecordDeleted.
// - Otherwise, the server may be unavailable: its gateway responds 404 to all requests. Throws the first failure.
RoutineOf<PlacemarkFullPtr> LoadRecord(RoutineOf<PlacemarkFullPtr> recordRequest, RoutineOf<CompanyPtr> teamRequest) {
  const auto recordTask = AsTask(std::move(recordRequest));
  co_yield recordTask.Run();
  if (HasNotFoundStatus(recordTask.Exception())) {
    // The second request is run only in this branch, so an ordinary load costs one request.
    const auto teamTask = AsTask(std::move(teamRequest));
    co_yield teamTask.Run();
    // A forbidden team is as good as an existing one here, as it shows that the service itself
    // answered.
    if (!teamTask.IsFaulted() || HasForbiddenStatus(teamTask.Exception())) throw RecordDeleted();
  }
  // Rethrows the failure of the record request, if there was one.
  const PlacemarkFullPtr placemark = recordTask.Result();
  if (!placemark) throw RecordDeleted();
  co_yield placemark;
}

}  // namespace

// State shared by the facade and its running routines. The containers have no locks, so they must
// not be used from several threads at once.
struct PlacemarkApiFacade::SharedState {
  struct CachedRecord {
    PlacemarkFullPtr Placemark;
    double UpdatedAt;  // when the record was cached or its attributes were edited, on the monotonic clock
    // Compared with the times of unconfirmed changes, while LoadedAt decides when the record
    // expires. An edit renews just this time, so an edited record still expires 3000 seconds after
    // it was loaded.
    Moment LoadedAt;
    std::string UserId;  // the user who loaded the record, as it contains this user's permissions
  };

  SharedState(const std::string& backendServerUrl, const SessionPtr& sessionProperties)
      : SessionProperties(sessionProperties),
        CompaniesClient(backendServerUrl, sessionProperties),
        OperationsClient(backendServerUrl, sessionProperties),
        CreationClient(backendServerUrl, sessionProperties) {}

  void CacheRecord(const std::string& recordKey, PlacemarkFullPtr placemark) {
    const Moment now = Moment::Now();
    // Replaces an existing entry. Both times come from the same moment, so they agree for a newly
    // cached record.
    CachedRecords[recordKey] = {std::move(placemark), now.MonotonicSeconds, now, SignedInUserId()};
  }
  // Finds a record but does not remove an invalid one, which GetRecord does. A record must belong
  // to the current user, be young enough, and be newer than the storage delay of an unconfirmed
  // change. For a change at second 1000, a record updated at 1100 is rejected, and one updated at
  // 1121 is accepted.
  PlacemarkFullPtr FindValidCachedRecord(const std::string& recordKey) const {
    const auto cachedRecord = CachedRecords.find(recordKey);
    const auto unconfirmedChangeTime = UnconfirmedChangeTimes.find(recordKey);
    const bool isRecordValid =
        cachedRecord != CachedRecords.end() && cachedRecord->second.UserId == SignedInUserId() &&
        !IsRecordOutOfDate(cachedRecord->second.LoadedAt) &&
        (unconfirmedChangeTime == UnconfirmedChangeTimes.end() ||
         cachedRecord->second.UpdatedAt > unconfirmedChangeTime->second + MAX_STORAGE_DELAY_SECONDS);
    return isRecordValid ? cachedRecord->second.Placemark : nullptr;
  }
  // Uses the same limit as FindValidCachedRecord: after a change at second 1000, it is true up to
  // and including 1120. A record loaded in that time would be rejected later anyway, so GetRecord
  // does not cache it.
  bool MayRecordStillChange(const std::string& recordKey) const {
    const auto unconfirmedChangeTime = UnconfirmedChangeTimes.find(recordKey);
    return unconfirmedChangeTime != UnconfirmedChangeTimes.end() &&
           CurrentClock().MonotonicSeconds() <= unconfirmedChangeTime->second + MAX_STORAGE_DELAY_SECONDS;
  }
  // Looked up for each check instead of being stored, so records of the previous user stop being
  // valid as soon as another one signs in.
  std::string SignedInUserId() const {
    IdentityPtr identity;
    SessionProperties->TryGetProperty("IdentityData", identity);
    return identity ? identity->IdentityId : "";
  }

  const LogPtr Log = LogManager::GetLogger<PlacemarkApiFacade>();
  const SessionPtr SessionProperties;
  CompaniesApiClient CompaniesClient;
  PlacemarkOperationsApi OperationsClient;
  DataCollectionApiClient CreationClient;
  std::unordered_map<std::string, CachedRecord> CachedRecords;
  // By record key: when the last change with an unknown outcome was sent, or when its request failed.
  std::unordered_map<std::string, double> UnconfirmedChangeTimes;
  // Counts the changes of all records together, so GetRecord also repeats a load when a different
  // record was changed. That costs a request but does no harm.
  int FinishedChangeCount = 0;                                   // includes failed changes
  std::vector<std::pair<std::string, TexturePtr>> CachedImages;  // with their URLs, the most recently used image last

  // Loads the record from the server. Throws RecordDeleted if it no longer exists.
  RoutineOf<PlacemarkFullPtr> LoadRecordFromServer(const std::string& companySlug, const std::string& teamSlug,
                                                   const std::string& dataSourceSlug,
                                                   const std::string& placemarkId) const {
    return LoadRecord(CompaniesClient.GetPlacemark(companySlug, teamSlug, dataSourceSlug, placemarkId),
                      CompaniesClient.GetCompany(companySlug, teamSlug));
  }

  // These routines implement the methods of PlacemarkApiFacade. They keep this state alive until their requests are
  // finished.
  using Ptr = std::shared_ptr<SharedState>;
  // Takes a function instead of a routine, because each repeated load needs a new request.
  static RoutineOf<PlacemarkFullPtr> GetRecord(Ptr sharedState, std::string recordKey,
                                               std::function<RoutineOf<PlacemarkFullPtr>()> loadRecord);
  static RoutineOf<ValueViewModel<std::string>> CreateRecord(Ptr sharedState, FeatureLayerAddress layer,
                                                             std::string templateId,
                                                             std::vector<KeyValue> descriptionData,
                                                             AttributeValues dynamicProperties,
                                                             PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
                                                             GeometryDtoPtr recordGeometry);
  static Routine UpdateRecordAttributes(Ptr sharedState, std::string recordKey, std::vector<KeyValue> descriptionData,
                                        AttributeValues dynamicProperties, Routine changeRequest);
  static Routine EditRecordPosition(Ptr sharedState, std::string recordKey, GeometryDtoPtr geometry,
                                    Routine changeRequest);
  static Routine DeleteRecord(Ptr sharedState, std::string recordKey, Routine changeRequest,
                              RoutineOf<PlacemarkFullPtr> reloadRequest);
  // Common path of attribute edits, moves and deletions. Creating a record does not use it, as
  // there is no key before the server returns the id.
  static Routine SendRecordChange(Ptr sharedState, std::string recordKey, Routine changeRequest);
  static RoutineOf<TexturePtr> LoadImage(Ptr sharedState, std::string url);

  // Does not count as use of the image. LoadImage calls CacheImage after a hit to move the image
  // to the end.
  TexturePtr FindCachedImage(const std::string& url) const {
    const auto cachedImage = std::ranges::find(CachedImages, url, &std::pair<std::string, TexturePtr>::first);
    return cachedImage == CachedImages.end() ? nullptr : cachedImage->second;
  }
  // Caches an image. Then removes the least recently used images until the cache has at most MAX_CACHED_PIXELS, or only
  // this image is left.
  void CacheImage(const std::string& url, const TexturePtr& image) {
    // Removes an older entry of the same URL, so the image moves to the end and its pixels are
    // counted once. The arguments must not refer to elements of CachedImages, as this step would
    // invalidate them.
    std::erase_if(CachedImages, [&](const auto& cachedImage) { return cachedImage.first == url; });
    CachedImages.emplace_back(url, image);
    std::size_t pixelCount = 0;
    for (const auto& cachedImage : CachedImages) pixelCount += PixelCountOf(*cachedImage.second);
    // For example, images of 8, 6 and 4 million pixels make 18 million, so the first is removed
    // and 10 million remain. The size check keeps the newest image even if it exceeds the limit
    // alone.
    while (pixelCount > MAX_CACHED_PIXELS && CachedImages.size() > 1) {
      pixelCount -= PixelCountOf(*CachedImages.front().second);
      CachedImages.erase(CachedImages.begin());
    }
  }
};

PlacemarkApiFacade::PlacemarkApiFacade(const std::string& backendServerUrl, const SessionPtr& executionContext)
    : _sharedState(std::make_shared<SharedState>(backendServerUrl, executionContext)) {}

RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::GetPlacemark(const std::string& companySlug,
                                                             const std::string& teamSlug,
                                                             const std::string& dataSourceSlug,
                                                             const std::string& placemarkId) const {
  // The lambda copies the slugs, the id and the pointer to the shared state, since it runs after
  // this method has returned and possibly after the facade is gone.
  return SharedState::GetRecord(
      _sharedState, FormPlacemarkUniqueKey(companySlug, teamSlug, dataSourceSlug, placemarkId),
      [=, sharedState = _sharedState] {
        return sharedState->LoadRecordFromServer(companySlug, teamSlug, dataSourceSlug, placemarkId);
      });
}

RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::ReloadPlacemark(const FeatureLayerAddress& layer,
                                                                const std::string& placemarkId) const {
  // Happens when this method is called, so other readers also stop getting the old record from
  // then on.
  _sharedState->CachedRecords.erase(RecordKeyOf(layer, placemarkId));
  return GetPlacemark(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

bool PlacemarkApiFacade::IsRecordOutOfDate(const Moment& loadedAt) { return loadedAt.IsOlderThan(CACHE_LIFE_SECONDS); }

// Keeps the images and the times of unconfirmed changes. Those times must survive, as they still
// prevent outdated records from being cached.
void PlacemarkApiFacade::ClearCachedRecords() const { _sharedState->CachedRecords.clear(); }

// Returns the cached record or loads it. If a change finishes during the load, loads the record again, as the response
// may be out of date.
RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::SharedState::GetRecord(
    Ptr sharedState, std::string recordKey, std::function<RoutineOf<PlacemarkFullPtr>()> loadRecord) {
  if (PlacemarkFullPtr cachedRecord = sharedState->FindValidCachedRecord(recordKey)) {
    // Yields the cached object itself, not a copy. A later edit through this class is therefore
    // visible to everyone who holds it.
    co_yield cachedRecord;
    co_return;
  }
  // Drops an expired or doubtful record before the load, so it does not remain if the load fails.
  sharedState->CachedRecords.erase(recordKey);
  PlacemarkFullPtr placemark;
  // The counter starts at 0 and only grows, so -1 guarantees a first pass. If it is 4 before a
  // load and 5 afterwards, a change finished in between and the loop loads once more.
  for (int changeCountBeforeLoad = -1; changeCountBeforeLoad != sharedState->FinishedChangeCount;) {
    changeCountBeforeLoad = sharedState->FinishedChangeCount;
    const auto loadTask = AsTask(loadRecord());
    co_yield loadTask.Run();
    placemark = loadTask.Result();
  }
  // The record is returned in either case. While a late change may still arrive, it is just not
  // cached, so the next call asks the server again.
  if (!sharedState->MayRecordStillChange(recordKey)) sharedState->CacheRecord(recordKey, placemark);
  co_yield placemark;
}

// Sends a change. Stores its time in UnconfirmedChangeTimes before the request, because this routine may be stopped
// before the outcome is known. When the outcome is known, removes this time, or restores the time of an earlier
// unconfirmed change, as the server may still store the earlier change.
Routine PlacemarkApiFacade::SharedState::SendRecordChange(Ptr sharedState, std::string recordKey,
                                                          Routine changeRequest) {
  // Takes the earlier time out of the map and keeps it, so it can be put back below. The result is
  // empty if there was none.
  const auto earlierChangeTime = sharedState->UnconfirmedChangeTimes.extract(recordKey);
  // From here until the outcome is known, FindValidCachedRecord rejects the record, because its
  // update time cannot be 120 seconds later than this.
  sharedState->UnconfirmedChangeTimes[recordKey] = CurrentClock().MonotonicSeconds();
  const Task<> changeTask(std::move(changeRequest));
  co_yield changeTask.Run();
  // Must come before the failure is rethrown, so that failed changes also make running loads
  // repeat.
  ++sharedState->FinishedChangeCount;
  // The delay begins again at the failure. A change sent at second 1000 that times out at 1060
  // blocks caching until 1180, not 1120.
  if (MayHaveStoredRecord(changeTask.Exception()))
    sharedState->UnconfirmedChangeTimes[recordKey] = CurrentClock().MonotonicSeconds();
  else if (earlierChangeTime.empty())
    sharedState->UnconfirmedChangeTimes.erase(recordKey);
  else
    sharedState->UnconfirmedChangeTimes[recordKey] = earlierChangeTime.mapped();
  // Passes a failure on to the caller, after the notes above are up to date.
  changeTask.Wait();
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::CreatePlacemark(
    const FeatureLayerAddress& layer, const std::string& placemarkId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
    GeometryDtoPtr recordGeometry) const {
  // Without a separate geometry for the record, the record gets the one that is sent to the
  // server.
  return SharedState::CreateRecord(_sharedState, layer, placemarkId, std::move(descriptionData),
                                   std::move(dynamicProperties), std::move(placemark), geometry,
                                   recordGeometry ? recordGeometry : geometry);
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::SharedState::CreateRecord(
    Ptr sharedState, FeatureLayerAddress layer, std::string templateId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
    GeometryDtoPtr recordGeometry) {
  std::vector<KeyValue> attributes;
  // Copies the properties for the request, because the originals are moved into the record after
  // the server has answered.
  for (const auto& [name, value] : dynamicProperties) attributes.push_back({name, value});
  const auto creationTask =
      AsTask(sharedState->CreationClient.CreatePlacemark(layer, templateId, std::move(attributes), geometry));
  co_yield creationTask.Run();
  // Throws if the creation failed, at which point the caller's record is still unchanged.
  const ValueViewModel<std::string> createdId = creationTask.Result();

  placemark->Id = createdId.Data;
  placemark->DescriptionData = std::move(descriptionData);
  placemark->DynamicProperties = std::move(dynamicProperties);
  placemark->CompanySlug = layer.CompanySlug;
  placemark->DataSourceSlug = layer.DataSourceSlug;
  UpdatePosition(*placemark, recordGeometry);
  // The key uses the id from the server, not templateId, so later reads of the new record find it.
  const std::string recordKey = RecordKeyOf(layer, createdId.Data);
  if (sharedState->CachedRecords.contains(recordKey)) {
    sharedState->Log->LogErrorFormat("Created placemark {0}, already in cache", createdId.Data);
  } else {
    // Caches a copy, because the caller uses its own record again for the next placemark.
    auto recordCopy = std::make_shared<PlacemarkFullDataViewModel>(*placemark);
    // Copying the record copies just the pointer to its geometry. Without this line, the cached
    // record and the caller's record would share one geometry object.
    recordCopy->Geometry = CopyOf(placemark->Geometry);
    sharedState->CacheRecord(recordKey, std::move(recordCopy));
    sharedState->Log->LogInfoFormat("{0} add in cache", createdId.Data);
  }
  co_yield createdId;
}

RoutineOf<JsonMap<AttributeInfoViewModel>> PlacemarkApiFacade::GetAttributesInfos(
    const FeatureLayerAddress& layer) const {
  // Goes straight to the server client, without a cache.
  return _sharedState->OperationsClient.GetAttributesInfos(layer);
}

Routine PlacemarkApiFacade::UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                                      std::vector<KeyValue> descriptionData,
                                                      AttributeValues dynamicProperties,
                                                      std::vector<KeyValue> changedAttributes) const {
  // The request carries just the changed attributes, while the complete description and properties
  // are kept for the cached record.
  return SharedState::UpdateRecordAttributes(
      _sharedState, RecordKeyOf(layer, placemarkId), std::move(descriptionData), std::move(dynamicProperties),
      _sharedState->OperationsClient.UpdatePlacemarkAttributes(layer, placemarkId, std::move(changedAttributes)));
}

Routine PlacemarkApiFacade::SharedState::UpdateRecordAttributes(Ptr sharedState, std::string recordKey,
                                                                std::vector<KeyValue> descriptionData,
                                                                AttributeValues dynamicProperties,
                                                                Routine changeRequest) {
  const Task<> updateTask(SendRecordChange(sharedState, recordKey, std::move(changeRequest)));
  co_yield updateTask.Run();
  // Has to precede Wait, which throws on failure and would skip the removal. After a clear refusal
  // the cached record stays, as it has not been edited yet.
  if (MayHaveStoredRecord(updateTask.Exception()))
    sharedState->CachedRecords.erase(recordKey);  // the server may have another version now
  updateTask.Wait();
  // Looked up after the request, because the entry may have been removed or replaced while this
  // routine was suspended. If it is gone, the next read loads the new version.
  const auto cachedRecord = sharedState->CachedRecords.find(recordKey);
  if (cachedRecord == sharedState->CachedRecords.end()) co_return;
  cachedRecord->second.Placemark->DescriptionData = std::move(descriptionData);
  cachedRecord->second.Placemark->DynamicProperties = std::move(dynamicProperties);
  cachedRecord->second.UpdatedAt = CurrentClock().MonotonicSeconds();
}

Routine PlacemarkApiFacade::EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                         GeometryDtoPtr geometry) const {
  return SharedState::EditRecordPosition(_sharedState, RecordKeyOf(layer, placemarkId), geometry,
                                         _sharedState->OperationsClient.EditPosition(layer, placemarkId, geometry));
}

Routine PlacemarkApiFacade::SharedState::EditRecordPosition(Ptr sharedState, std::string recordKey,
                                                            GeometryDtoPtr geometry, Routine changeRequest) {
  // Unlike an attribute edit, a move is applied to the cached record before the request is sent,
  // so holders of the record see the new position without waiting.
  const auto cachedRecord = sharedState->CachedRecords.find(recordKey);
  if (cachedRecord != sharedState->CachedRecords.end()) {
    PlacemarkFullDataViewModel& placemark = *cachedRecord->second.Placemark;
    // UpdatePosition overwrites the record's altitude with the point's, or with 0 if the point has
    // none. Suppose the record has altitude 50 and its point has none: after a move to another
    // point without altitude, both point altitudes count as 0, so 50 is restored. If the point's
    // altitude goes from 10 to 15, the record keeps 15.
    const std::optional<double> previousPlacemarkAltitude = placemark.Altitude;
    const double previousPointAltitude = PointAltitudeOf(placemark.Geometry);
    UpdatePosition(placemark, geometry);
    if (PointAltitudeOf(placemark.Geometry) == previousPointAltitude)
      placemark.Altitude = previousPlacemarkAltitude;  // the object was moved only horizontally
  }
  const Routine changeRoutine = SendRecordChange(sharedState, recordKey, std::move(changeRequest));
  try {
    co_yield changeRoutine;
  } catch (...) {
    // Each failure removes the record, even a clear refusal, because the cached copy already has
    // the new position.
    sharedState->CachedRecords.erase(recordKey);  // the server may have another version now
    throw;
  }
}

Routine PlacemarkApiFacade::DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const {
  return SharedState::DeleteRecord(
      _sharedState, RecordKeyOf(layer, placemarkId), _sharedState->OperationsClient.DeletePlacemark(layer, placemarkId),
      _sharedState->LoadRecordFromServer(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId));
}

Routine PlacemarkApiFacade::SharedState::DeleteRecord(Ptr sharedState, std::string recordKey, Routine changeRequest,
                                                      RoutineOf<PlacemarkFullPtr> reloadRequest) {
  // Removed before the request and not restored on failure, so a record that still exists is read
  // from the server again.
  sharedState->CachedRecords.erase(recordKey);
  // The deletion also passes through SendRecordChange, so a load running at the same time is
  // repeated instead of caching the deleted record.
  const Routine deletionRoutine = DeleteRecordIfExists(
      SendRecordChange(sharedState, recordKey, std::move(changeRequest)), std::move(reloadRequest));
  co_yield deletionRoutine;
}

RoutineOf<TexturePtr> PlacemarkApiFacade::GetPlacemarkImage(const std::string& url) const {
  return SharedState::LoadImage(_sharedState, url);
}

RoutineOf<TexturePtr> PlacemarkApiFacade::SharedState::LoadImage(Ptr sharedState, std::string url) {
  if (const TexturePtr cachedImage = sharedState->FindCachedImage(url)) {
    // Adding the image again moves it to the end of the list, where it is the last to be removed.
    sharedState->CacheImage(url, cachedImage);
    co_yield TexturePtr(cachedImage);
    co_return;
  }
  HttpRequest request;
  request.Url = url;
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  const auto call = SendHttp(std::move(request));
  co_yield Operation(call);
  const HttpResponse& response = call->Response();
  if (!IsSuccessStatus(response.Status)) {
    // Prefers the error text of the request and falls back to the text for the status, so the log
    // entry and the exception have a cause to show.
    const std::string errorText = response.Error.empty() ? StatusText(response.Status) : response.Error;
    sharedState->Log->LogError(errorText);
    throw std::runtime_error("The placemark's image cannot be loaded. " + errorText);
  }
  // The job captures call by value, which keeps the response body alive while it is decoded, even
  // if this routine is stopped.
  const auto decodeJob = RunJob([call] { return Texture::Decode(call->Response().Body); });
  co_yield Operation(decodeJob);
  // Reached after a successful download and decoding, so failed images are not cached and the next
  // call tries again.
  sharedState->CacheImage(url, decodeJob->Result());
  co_yield TexturePtr(decodeJob->Result());
}

}  // namespace plom
