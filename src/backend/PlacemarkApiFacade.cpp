#include "PlacemarkApiFacade.h"

#include "LogManager.h"
#include "PlacedGeometry.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr double CACHE_LIFE_SECONDS = 3000;
constexpr double MAX_CHANGE_DELAY_SECONDS = 120;  // up to this long after a timeout, the server may store the change
constexpr std::size_t MAX_CACHED_PIXELS = 16'000'000;

std::size_t PixelsOf(const Texture& image) { return static_cast<std::size_t>(image.Width()) * image.Height(); }

std::string FormPlacemarkUniqueKey(const std::string& companySlug, const std::string& teamSlug,
                                   const std::string& dataSourceSlug, const std::string& placemarkId) {
  return companySlug + "-" + teamSlug + "-" + dataSourceSlug + "-" + placemarkId;
}

std::string KeyOf(const FeatureLayerAddress& layer, const std::string& placemarkId) {
  return FormPlacemarkUniqueKey(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

// Updates a record after a move. A point sets its position. Its geometry is only replaced by one of the same type.
void UpdatePosition(PlacemarkFullDataViewModel& placemark, const GeometryDtoPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointDto*>(geometry.get())) {
    const NewPosition& position = point->GeoCoordinate;
    placemark.Latitude = position.Lat;
    placemark.Longitude = position.Long;
    placemark.Altitude = position.AltOrNull.value_or(0);
  }
  const GeometryPtr newGeometry = ToGeometry(geometry);
  if (newGeometry && newGeometry->GeometryType == placemark.GeometryType) placemark.Geometry = newGeometry;
}

// Returns the altitude of a point. Returns 0 for a point without altitude, and for all other geometries.
double HeightOf(const GeometryPtr& geometry) {
  const auto* point = dynamic_cast<const PointGeometry*>(geometry.get());
  return point ? point->Altitude.value_or(0) : 0;
}

// Loads a record. If it is not found, requests its team. If the team exists or is forbidden, throws RecordDeleted. If
// the team is not found either, the server may be down for an update: its gateway responds 404 to all.
RoutineOf<PlacemarkFullPtr> LoadRecord(RoutineOf<PlacemarkFullPtr> loadingRecord, RoutineOf<CompanyPtr> loadingTeam) {
  const auto record = AsTask(std::move(loadingRecord));
  co_yield record.Run();
  if (IsNotFound(record.Exception())) {
    const auto team = AsTask(std::move(loadingTeam));
    co_yield team.Run();
    if (!team.IsFaulted() || IsForbidden(team.Exception())) throw RecordDeleted();
  }
  const PlacemarkFullPtr placemark = record.Result();
  if (!placemark) throw RecordDeleted();
  co_yield placemark;
}

}  // namespace

struct PlacemarkApiFacade::State {
  struct Cached {
    PlacemarkFullPtr Placemark;
    double StoredAt;  // on the monotonic clock
    Moment LoadedAt;
    std::string UserId;  // who has loaded the record: it contains this user's permissions
  };

  State(const std::string& backendServerUrl, const SessionPtr& session)
      : Session(session),
        Companies(backendServerUrl, session),
        Operations(backendServerUrl, session),
        Creation(backendServerUrl, session) {}

  void Store(const std::string& key, PlacemarkFullPtr placemark) {
    const Moment now = Moment::Now();
    Placemarks[key] = {std::move(placemark), now.Seconds, now, SignedInUserId()};
  }
  PlacemarkFullPtr FindFresh(const std::string& key) const {
    const auto found = Placemarks.find(key);
    const auto change = UnconfirmedChanges.find(key);
    const bool isFresh =
        found != Placemarks.end() && found->second.UserId == SignedInUserId() && !IsOutOfDate(found->second.LoadedAt) &&
        (change == UnconfirmedChanges.end() || found->second.StoredAt > change->second + MAX_CHANGE_DELAY_SECONDS);
    return isFresh ? found->second.Placemark : nullptr;
  }
  bool MayStillChange(const std::string& key) const {
    const auto change = UnconfirmedChanges.find(key);
    return change != UnconfirmedChanges.end() &&
           CurrentClock().MonotonicSeconds() <= change->second + MAX_CHANGE_DELAY_SECONDS;
  }
  std::string SignedInUserId() const {
    IdentityPtr identity;
    Session->TryGetProperty("IdentityData", identity);
    return identity ? identity->IdentityId : "";
  }

  const LogPtr Log = LogManager::GetLogger<PlacemarkApiFacade>();
  const SessionPtr Session;
  CompaniesApiClient Companies;
  PlacemarkOperationsApi Operations;
  DataCollectionApiClient Creation;
  std::unordered_map<std::string, Cached> Placemarks;
  // Unconfirmed changes by record key, with the time when the request was sent or ended with an unknown outcome.
  std::unordered_map<std::string, double> UnconfirmedChanges;
  int FinishedChangeCount = 0;                             // includes failed changes
  std::vector<std::pair<std::string, TexturePtr>> Images;  // by URL, the last used image at the end

  // Loads the record from the server. Throws RecordDeleted if it no longer exists.
  RoutineOf<PlacemarkFullPtr> Load(const std::string& companySlug, const std::string& teamSlug,
                                   const std::string& dataSourceSlug, const std::string& placemarkId) const {
    return LoadRecord(Companies.GetPlacemark(companySlug, teamSlug, dataSourceSlug, placemarkId),
                      Companies.GetCompany(companySlug, teamSlug));
  }

  // The routines behind the methods of PlacemarkApiFacade. They keep the state alive until their requests are finished.
  using Ptr = std::shared_ptr<State>;
  static RoutineOf<PlacemarkFullPtr> Get(Ptr state, std::string key, std::function<RoutineOf<PlacemarkFullPtr>()> load);
  static RoutineOf<ValueViewModel<std::string>> Create(Ptr state, FeatureLayerAddress layer, std::string templateId,
                                                       std::vector<KeyValue> descriptionData,
                                                       AttributeValues dynamicProperties, PlacemarkFullPtr placemark,
                                                       GeometryDtoPtr geometry, GeometryDtoPtr storedGeometry);
  static Routine Update(Ptr state, std::string key, std::vector<KeyValue> descriptionData,
                        AttributeValues dynamicProperties, Routine sending);
  static Routine Edit(Ptr state, std::string key, GeometryDtoPtr geometry, Routine sending);
  static Routine Delete(Ptr state, std::string key, Routine sending, RoutineOf<PlacemarkFullPtr> reading);
  static Routine Change(Ptr state, std::string key, Routine sending);
  static RoutineOf<TexturePtr> LoadImage(Ptr state, std::string url);

  TexturePtr FindImage(const std::string& url) const {
    const auto cached = std::ranges::find(Images, url, &std::pair<std::string, TexturePtr>::first);
    return cached == Images.end() ? nullptr : cached->second;
  }
  // If the images exceed MAX_CACHED_PIXELS, removes those that were used longest ago: a photo from a phone takes up to
  // 50 MB.
  void CacheImage(const std::string& url, const TexturePtr& image) {
    std::erase_if(Images, [&](const auto& cached) { return cached.first == url; });
    Images.emplace_back(url, image);
    std::size_t pixels = 0;
    for (const auto& cached : Images) pixels += PixelsOf(*cached.second);
    while (pixels > MAX_CACHED_PIXELS && Images.size() > 1) {
      pixels -= PixelsOf(*Images.front().second);
      Images.erase(Images.begin());
    }
  }
};

PlacemarkApiFacade::PlacemarkApiFacade(const std::string& backendServerUrl, const SessionPtr& executionContext)
    : _state(std::make_shared<State>(backendServerUrl, executionContext)) {}

RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::GetPlacemark(const std::string& companySlug,
                                                             const std::string& teamSlug,
                                                             const std::string& dataSourceSlug,
                                                             const std::string& placemarkId) const {
  return State::Get(_state, FormPlacemarkUniqueKey(companySlug, teamSlug, dataSourceSlug, placemarkId),
                    [=, state = _state] { return state->Load(companySlug, teamSlug, dataSourceSlug, placemarkId); });
}

RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::ReloadPlacemark(const FeatureLayerAddress& layer,
                                                                const std::string& placemarkId) const {
  _state->Placemarks.erase(KeyOf(layer, placemarkId));
  return GetPlacemark(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

bool PlacemarkApiFacade::IsOutOfDate(const Moment& loadedAt) { return loadedAt.IsOlderThan(CACHE_LIFE_SECONDS); }

void PlacemarkApiFacade::ClearCachedRecords() const { _state->Placemarks.clear(); }

// Returns the cached record or loads it. If a change ends during the request, loads it again: the response may be old.
RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::State::Get(Ptr state, std::string key,
                                                           std::function<RoutineOf<PlacemarkFullPtr>()> load) {
  if (PlacemarkFullPtr cached = state->FindFresh(key)) {
    co_yield cached;
    co_return;
  }
  state->Placemarks.erase(key);
  PlacemarkFullPtr placemark;
  for (int changeCount = -1; changeCount != state->FinishedChangeCount;) {
    changeCount = state->FinishedChangeCount;
    const auto task = AsTask(load());
    co_yield task.Run();
    placemark = task.Result();
  }
  if (!state->MayStillChange(key)) state->Store(key, placemark);
  co_yield placemark;
}

// Sends a change. Marks its record as unconfirmed until a clear response comes. The mark is set before the request,
// which may be stopped. A mark from an earlier change stays: the server may still store that change.
Routine PlacemarkApiFacade::State::Change(Ptr state, std::string key, Routine sending) {
  const auto earlier = state->UnconfirmedChanges.extract(key);
  state->UnconfirmedChanges[key] = CurrentClock().MonotonicSeconds();
  const Task<> changing(std::move(sending));
  co_yield changing.Run();
  ++state->FinishedChangeCount;
  if (MayBeStored(changing.Exception()))
    state->UnconfirmedChanges[key] = CurrentClock().MonotonicSeconds();
  else if (earlier.empty())
    state->UnconfirmedChanges.erase(key);
  else
    state->UnconfirmedChanges[key] = earlier.mapped();
  changing.Wait();
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::CreatePlacemark(
    const FeatureLayerAddress& layer, const std::string& placemarkId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
    GeometryDtoPtr storedGeometry) const {
  return State::Create(_state, layer, placemarkId, std::move(descriptionData), std::move(dynamicProperties),
                       std::move(placemark), geometry, storedGeometry ? storedGeometry : geometry);
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::State::Create(
    Ptr state, FeatureLayerAddress layer, std::string templateId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
    GeometryDtoPtr storedGeometry) {
  std::vector<KeyValue> attributes;
  for (const auto& [name, value] : dynamicProperties) attributes.push_back({name, value});
  const auto creating = AsTask(state->Creation.CreatePlacemark(layer, templateId, std::move(attributes), geometry));
  co_yield creating.Run();
  const ValueViewModel<std::string> created = creating.Result();

  placemark->Id = created.Data;
  placemark->DescriptionData = std::move(descriptionData);
  placemark->DynamicProperties = std::move(dynamicProperties);
  placemark->CompanySlug = layer.CompanySlug;
  placemark->DataSourceSlug = layer.DataSourceSlug;
  UpdatePosition(*placemark, storedGeometry);
  const std::string key = KeyOf(layer, created.Data);
  if (state->Placemarks.contains(key)) {
    state->Log->LogErrorFormat("Created placemark {0}, already in cache", created.Data);
  } else {
    // Caches a copy, because the caller uses its own record again to create the next placemark.
    auto copy = std::make_shared<PlacemarkFullDataViewModel>(*placemark);
    copy->Geometry = CopyOf(placemark->Geometry);
    state->Store(key, std::move(copy));
    state->Log->LogInfoFormat("{0} add in cache", created.Data);
  }
  co_yield created;
}

RoutineOf<JsonMap<AttributeInfoViewModel>> PlacemarkApiFacade::GetAttributesInfos(
    const FeatureLayerAddress& layer) const {
  return _state->Operations.GetAttributesInfos(layer);
}

Routine PlacemarkApiFacade::UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                                      std::vector<KeyValue> descriptionData,
                                                      AttributeValues dynamicProperties,
                                                      std::vector<KeyValue> changedAttributes) const {
  return State::Update(_state, KeyOf(layer, placemarkId), std::move(descriptionData), std::move(dynamicProperties),
                       _state->Operations.UpdatePlacemarkAttributes(layer, placemarkId, std::move(changedAttributes)));
}

Routine PlacemarkApiFacade::State::Update(Ptr state, std::string key, std::vector<KeyValue> descriptionData,
                                          AttributeValues dynamicProperties, Routine sending) {
  const Task<> updating(Change(state, key, std::move(sending)));
  co_yield updating.Run();
  if (MayBeStored(updating.Exception())) state->Placemarks.erase(key);  // the server may have another version now
  updating.Wait();
  const auto cached = state->Placemarks.find(key);
  if (cached == state->Placemarks.end()) co_return;
  cached->second.Placemark->DescriptionData = std::move(descriptionData);
  cached->second.Placemark->DynamicProperties = std::move(dynamicProperties);
  cached->second.StoredAt = CurrentClock().MonotonicSeconds();
}

Routine PlacemarkApiFacade::EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                         GeometryDtoPtr geometry) const {
  return State::Edit(_state, KeyOf(layer, placemarkId), geometry,
                     _state->Operations.EditPosition(layer, placemarkId, geometry));
}

Routine PlacemarkApiFacade::State::Edit(Ptr state, std::string key, GeometryDtoPtr geometry, Routine sending) {
  const auto cached = state->Placemarks.find(key);
  if (cached != state->Placemarks.end()) {
    PlacemarkFullDataViewModel& placemark = *cached->second.Placemark;
    const std::optional<double> previousAltitude = placemark.Altitude;
    const double previousHeight = HeightOf(placemark.Geometry);
    UpdatePosition(placemark, geometry);
    if (HeightOf(placemark.Geometry) == previousHeight)
      placemark.Altitude = previousAltitude;  // the object was moved only horizontally
  }
  const Routine changing = Change(state, key, std::move(sending));
  try {
    co_yield changing;
  } catch (...) {
    state->Placemarks.erase(key);  // the server may have another version now
    throw;
  }
}

Routine PlacemarkApiFacade::DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const {
  return State::Delete(_state, KeyOf(layer, placemarkId), _state->Operations.DeletePlacemark(layer, placemarkId),
                       _state->Load(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId));
}

Routine PlacemarkApiFacade::State::Delete(Ptr state, std::string key, Routine sending,
                                          RoutineOf<PlacemarkFullPtr> reading) {
  state->Placemarks.erase(key);
  const Routine deleting = RemoveIfExists(Change(state, key, std::move(sending)), std::move(reading));
  co_yield deleting;
}

RoutineOf<TexturePtr> PlacemarkApiFacade::GetPlacemarkImage(const std::string& url) const {
  return State::LoadImage(_state, url);
}

RoutineOf<TexturePtr> PlacemarkApiFacade::State::LoadImage(Ptr state, std::string url) {
  if (const TexturePtr cached = state->FindImage(url)) {
    state->CacheImage(url, cached);
    co_yield TexturePtr(cached);
    co_return;
  }
  HttpRequest request;
  request.Url = url;
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  const auto call = SendHttp(std::move(request));
  co_yield Operation(call);
  const HttpResponse& response = call->Response();
  if (!IsSuccessStatus(response.Status)) {
    const std::string problem = response.Error.empty() ? StatusText(response.Status) : response.Error;
    state->Log->LogError(problem);
    throw std::runtime_error("The placemark's image cannot be loaded. " + problem);
  }
  const auto decoding = RunJob([call] { return Texture::Decode(call->Response().Body); });
  co_yield Operation(decoding);
  state->CacheImage(url, decoding->Result());
  co_yield TexturePtr(decoding->Result());
}

}  // namespace plom
