#include "PlacemarkApiFacade.h"

#include "LogManager.h"
#include "PlacedGeometry.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr double CACHE_LIFE_SECONDS = 3000;
constexpr double LATEST_CHANGE_SECONDS = 120;  // after whoever sent it has given up
constexpr std::size_t MAX_KEPT_PIXELS = 16'000'000;

std::size_t PixelsOf(const Texture& image) { return static_cast<std::size_t>(image.Width()) * image.Height(); }

std::string FormPlacemarkUniqueKey(const std::string& companySlug, const std::string& teamSlug,
                                   const std::string& dataSourceSlug, const std::string& placemarkId) {
  return companySlug + "-" + teamSlug + "-" + dataSourceSlug + "-" + placemarkId;
}

std::string KeyOf(const FeatureLayerAddress& layer, const std::string& placemarkId) {
  return FormPlacemarkUniqueKey(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

// Brings a record in line with a geometry of the same kind.
void UpdatePosition(PlacemarkFullDataViewModel& placemark, const GeometryDtoPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointDto*>(geometry.get())) {
    const NewPosition& position = point->GeoCoordinate;
    placemark.Latitude = position.Lat;
    placemark.Longitude = position.Long;
    placemark.Altitude = position.AltOrNull.value_or(0);
  }
  const GeometryPtr recorded = ToGeometry(geometry);
  if (recorded && recorded->GeometryType == placemark.GeometryType) placemark.Geometry = recorded;
}

// Of a point; 0 is none.
double HeightOf(const GeometryPtr& geometry) {
  const auto* point = dynamic_cast<const PointGeometry*>(geometry.get());
  return point ? point->Altitude.value_or(0) : 0;
}

// What the service does not know is gone, if it knows its team: while a service is being updated, its gateway finds
// nothing at all.
RoutineOf<PlacemarkFullPtr> ReadRecord(RoutineOf<PlacemarkFullPtr> asking, RoutineOf<CompanyPtr> askingForTeam) {
  const auto record = AsTask(std::move(asking));
  co_yield record.Run();
  if (IsNotFound(record.Exception())) {
    const auto team = AsTask(std::move(askingForTeam));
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
    Moment ReadAt;
    std::string StoredBy;  // the identity whose permissions the record tells
  };

  State(const std::string& backendServerUrl, const SessionPtr& session)
      : Session(session),
        Companies(backendServerUrl, session),
        Operations(backendServerUrl, session),
        Creation(backendServerUrl, session) {}

  void Store(const std::string& key, PlacemarkFullPtr placemark) {
    const Moment now = Moment::Now();
    Placemarks[key] = {std::move(placemark), now.Seconds, now, SignedInIdentity()};
  }
  PlacemarkFullPtr FindFresh(const std::string& key) const {
    const auto found = Placemarks.find(key);
    const auto doubt = InDoubt.find(key);
    const bool isFresh = found != Placemarks.end() && found->second.StoredBy == SignedInIdentity() &&
                         !IsOutOfDate(found->second.ReadAt) &&
                         (doubt == InDoubt.end() || found->second.StoredAt > doubt->second + LATEST_CHANGE_SECONDS);
    return isFresh ? found->second.Placemark : nullptr;
  }
  bool MayChange(const std::string& key) const {
    const auto doubt = InDoubt.find(key);
    return doubt != InDoubt.end() && CurrentClock().MonotonicSeconds() <= doubt->second + LATEST_CHANGE_SECONDS;
  }
  std::string SignedInIdentity() const {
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
  std::unordered_map<std::string, double> InDoubt;  // since when a change is under way to that record, or unanswered
  int Changes = 0;                                  // that have been answered, or given up
  std::vector<std::pair<std::string, TexturePtr>> Images;  // with their addresses, the last seen ones at the end

  // As the organisation has it now, or RecordDeleted.
  RoutineOf<PlacemarkFullPtr> Read(const std::string& companySlug, const std::string& teamSlug,
                                   const std::string& dataSourceSlug, const std::string& placemarkId) const {
    return ReadRecord(Companies.GetPlacemark(companySlug, teamSlug, dataSourceSlug, placemarkId),
                      Companies.GetCompany(companySlug, teamSlug));
  }

  // The routines behind the facade's operations.
  using Ptr = std::shared_ptr<State>;
  static RoutineOf<PlacemarkFullPtr> Get(Ptr state, std::string key, std::function<RoutineOf<PlacemarkFullPtr>()> read);
  static RoutineOf<ValueViewModel<std::string>> Create(Ptr state, FeatureLayerAddress layer, std::string templateId,
                                                       std::vector<KeyValue> descriptionData,
                                                       AttributeValues dynamicProperties, PlacemarkFullPtr placemark,
                                                       GeometryDtoPtr geometry, GeometryDtoPtr recorded);
  static Routine Update(Ptr state, std::string key, std::vector<KeyValue> descriptionData,
                        AttributeValues dynamicProperties, Routine sending);
  static Routine Edit(Ptr state, std::string key, GeometryDtoPtr geometry, Routine sending);
  static Routine Delete(Ptr state, std::string key, Routine sending, RoutineOf<PlacemarkFullPtr> reading);
  static Routine Change(Ptr state, std::string key, Routine sending);
  static RoutineOf<TexturePtr> LoadImage(Ptr state, std::string url);

  TexturePtr FindImage(const std::string& url) const {
    const auto known = std::ranges::find(Images, url, &std::pair<std::string, TexturePtr>::first);
    return known == Images.end() ? nullptr : known->second;
  }
  // A photo from a phone takes up to 50 MB: over a day they would fill the memory.
  void KeepImage(const std::string& url, const TexturePtr& image) {
    std::erase_if(Images, [&](const auto& known) { return known.first == url; });
    Images.emplace_back(url, image);
    std::size_t pixels = 0;
    for (const auto& kept : Images) pixels += PixelsOf(*kept.second);
    while (pixels > MAX_KEPT_PIXELS && Images.size() > 1) {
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
                    [=, state = _state] { return state->Read(companySlug, teamSlug, dataSourceSlug, placemarkId); });
}

RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::ReloadPlacemark(const FeatureLayerAddress& layer,
                                                                const std::string& placemarkId) const {
  _state->Placemarks.erase(KeyOf(layer, placemarkId));
  return GetPlacemark(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId);
}

bool PlacemarkApiFacade::IsOutOfDate(const Moment& readAt) { return readAt.IsOlderThan(CACHE_LIFE_SECONDS); }

void PlacemarkApiFacade::ClearCachedRecords() const { _state->Placemarks.clear(); }

// An answer that was asked for before a change does not undo it.
RoutineOf<PlacemarkFullPtr> PlacemarkApiFacade::State::Get(Ptr state, std::string key,
                                                           std::function<RoutineOf<PlacemarkFullPtr>()> read) {
  if (PlacemarkFullPtr cached = state->FindFresh(key)) {
    co_yield cached;
    co_return;
  }
  state->Placemarks.erase(key);
  PlacemarkFullPtr placemark;
  for (int changes = -1; changes != state->Changes;) {
    changes = state->Changes;
    const auto task = AsTask(read());
    co_yield task.Run();
    placemark = task.Result();
  }
  if (!state->MayChange(key)) state->Store(key, placemark);
  co_yield placemark;
}

// Its sender may be gone before the answer comes. An earlier change that got none may still follow this one.
Routine PlacemarkApiFacade::State::Change(Ptr state, std::string key, Routine sending) {
  const auto earlier = state->InDoubt.extract(key);
  state->InDoubt[key] = CurrentClock().MonotonicSeconds();
  const Task<> changing(std::move(sending));
  co_yield changing.Run();
  ++state->Changes;
  if (MayBeStored(changing.Exception()))
    state->InDoubt[key] = CurrentClock().MonotonicSeconds();
  else if (earlier.empty())
    state->InDoubt.erase(key);
  else
    state->InDoubt[key] = earlier.mapped();
  changing.Wait();
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::CreatePlacemark(
    const FeatureLayerAddress& layer, const std::string& placemarkId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry,
    GeometryDtoPtr recorded) const {
  return State::Create(_state, layer, placemarkId, std::move(descriptionData), std::move(dynamicProperties),
                       std::move(placemark), geometry, recorded ? recorded : geometry);
}

RoutineOf<ValueViewModel<std::string>> PlacemarkApiFacade::State::Create(
    Ptr state, FeatureLayerAddress layer, std::string templateId, std::vector<KeyValue> descriptionData,
    AttributeValues dynamicProperties, PlacemarkFullPtr placemark, GeometryDtoPtr geometry, GeometryDtoPtr recorded) {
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
  UpdatePosition(*placemark, recorded);
  const std::string key = KeyOf(layer, created.Data);
  if (state->Placemarks.contains(key)) {
    state->Log->LogErrorFormat("Created placemark {0}, already in cache", created.Data);
  } else {
    // The caller goes on using its record for the next placemark.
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
  if (MayBeStored(updating.Exception())) state->Placemarks.erase(key);  // nobody knows what is on record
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
    const std::optional<double> ownAltitude = placemark.Altitude;
    const double before = HeightOf(placemark.Geometry);
    UpdatePosition(placemark, geometry);
    if (HeightOf(placemark.Geometry) == before) placemark.Altitude = ownAltitude;  // it has moved on the level only
  }
  const Routine changing = Change(state, key, std::move(sending));
  try {
    co_yield changing;
  } catch (...) {
    state->Placemarks.erase(key);  // nobody knows what is on record
    throw;
  }
}

Routine PlacemarkApiFacade::DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const {
  return State::Delete(_state, KeyOf(layer, placemarkId), _state->Operations.DeletePlacemark(layer, placemarkId),
                       _state->Read(layer.CompanySlug, layer.TeamSlug, layer.DataSourceSlug, placemarkId));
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
  if (const TexturePtr known = state->FindImage(url)) {
    state->KeepImage(url, known);
    co_yield TexturePtr(known);
    co_return;
  }
  HttpRequest request;
  request.Url = url;
  request.MaximumAnswerBytes = MAX_PICTURE_BYTES;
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
  state->KeepImage(url, decoding->Result());
  co_yield TexturePtr(decoding->Result());
}

}  // namespace plom
