/*
 * Turns operations on a team's tags into HTTP requests and their responses into tag records. Each
 * public method fills an address template and passes the request to the shared RestClient, which
 * adds the API version and sends it. Searches pass through LoadTags, which filters the response.
 * Reloading a single tag is such a search, followed by FindTag, which picks the tag by its id.
 */
#include "TagsApiClient.h"

#include "LogManager.h"
#include "ReadValidRecords.h"
#include "Refusal.h"

namespace plom {
namespace {

// The placeholder {api-version} is missing from the parameters of the requests below, because the
// client's default parameters fill it.
constexpr const char* API_TAG_CREATE_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags?api-version={api-version}";
constexpr const char* API_TAGS_GET_IN_RADIUS_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags/inradius?api-version={api-version}&latitude={latitude}"
    "&longitude={longitude}&radiusInMeters={radiusInMeters}";
constexpr const char* API_TAG_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags/{tagId}?api-version={api-version}";

std::vector<RequiredArgument> RequiredSlugs(const std::string& companySlug, const std::string& teamSlug) {
  return {{"companySlug", companySlug}, {"companySlug", teamSlug}};
}

// Creating and updating share this body. Nothing is merged with the stored tag, so a caller that
// changes one field must still fill in all the others.
std::string CreateTagJson(const TagsApiClient::Tag& tag) {
  TagCreateViewModel body(tag.LinkedObject);
  body.GeoLocation = tag.Location;
  body.CreatorDevice = tag.DeviceId;
  body.Type = tag.Type;
  body.Comment = tag.Comment;
  body.Photo = tag.PhotoUrl;
  body.Recording = tag.RecordingUrl;
  return ToJson(body);
}

// Returns the tags in the response, without invalid tags and tags that are marked as deleted.
RoutineOf<std::vector<TagViewModel>> LoadTags(RoutineOf<HttpResponsePtr> searchRequest) {
  const auto searchTask = AsTask(std::move(searchRequest));
  co_yield searchTask.Run();
  const HttpResponsePtr response = searchTask.Result();
  std::vector<TagViewModel> tags;
  // An empty body counts as no tags and is not parsed. Reading the records one by one, instead of
  // with RestClient::Read, lets a single invalid tag be dropped without losing the rest.
  if (!response->Body.empty()) tags = ReadValidRecords<TagViewModel>(JsonDocument(response->Body).Root(), "A tag");
  std::erase_if(tags, [](const TagViewModel& tag) { return tag.IsDeleted; });
  co_yield tags;
}

// Takes the id by value, because the coroutine may still run after the caller's tag is gone. A tag
// counts as deleted if it is absent from the filtered list, so one that LoadTags dropped as
// invalid or marked as deleted also ends in RecordDeleted.
RoutineOf<TagViewModel> FindTag(Guid id, RoutineOf<std::vector<TagViewModel>> searchRequest) {
  const auto searchTask = AsTask(std::move(searchRequest));
  co_yield searchTask.Run();
  const std::vector<TagViewModel> tags = searchTask.Result();
  const auto tag = std::ranges::find(tags, id, &TagViewModel::Id);
  if (tag == tags.end()) throw RecordDeleted();
  co_yield TagViewModel(*tag);
}

}  // namespace

// The API version becomes a default parameter here, once for all requests of this client.
TagsApiClient::TagsApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              ApiVersionParameter(*LogManager::GetLogger<TagsApiClient>())) {}

RoutineOf<std::vector<TagViewModel>> TagsApiClient::GetTagsInRadius(const std::string& companySlug,
                                                                    const std::string& teamSlug,
                                                                    const GeoCoordinate& location,
                                                                    int radiusInMeters) const {
  // This method is no coroutine: the arguments are copied into the request as text before it
  // returns, so the references need not outlive the call. For example, a radius of 100 becomes
  // "radiusInMeters=100" in the URL.
  return LoadTags(_client.Send({.UrlTemplate = API_TAGS_GET_IN_RADIUS_URL,
                                .RequiredArguments = RequiredSlugs(companySlug, teamSlug),
                                .Parameters = {{"companySlug", companySlug},
                                               {"teamSlug", teamSlug},
                                               {"latitude", NumberText(location.Latitude)},
                                               {"longitude", NumberText(location.Longitude)},
                                               {"radiusInMeters", std::to_string(radiusInMeters)}}}));
}

RoutineOf<TagViewModel> TagsApiClient::ReloadTag(const std::string& companySlug, const std::string& teamSlug,
                                                 const TagViewModel& tag) const {
  constexpr int SEARCH_RADIUS = 100;  // metres around the old position, as a colleague may have moved the tag
  // A local variable is enough, as GetTagsInRadius converts it to text before it returns.
  const GeoCoordinate lastKnownPosition(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
  return FindTag(tag.Id, GetTagsInRadius(companySlug, teamSlug, lastKnownPosition, SEARCH_RADIUS));
}

RoutineOf<TagViewModel> TagsApiClient::CreateTag(const std::string& companySlug, const std::string& teamSlug,
                                                 const Tag& tag) const {
  // Read converts the response to the new tag. A TagViewModel is neither a pointer nor a list, so
  // an empty or null response is an error even though the status reports success.
  return _client.Read<TagViewModel>({.Method = "POST",
                                     .UrlTemplate = API_TAG_CREATE_URL,
                                     .RequiredArguments = RequiredSlugs(companySlug, teamSlug),
                                     .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
                                     .Body = CreateTagJson(tag)});
}

Routine TagsApiClient::UpdateTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId,
                                 const Tag& tag) const {
  // Send checks only the status (200, 201 or 204) and the body is ignored. A caller that needs the
  // stored state must load the tag again.
  return _client.Send({.Method = "PUT",
                       .UrlTemplate = API_TAG_URL,
                       .RequiredArguments = RequiredSlugs(companySlug, teamSlug),
                       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"tagId", tagId.Text()}},
                       .Body = CreateTagJson(tag)});
}

// Fails like any other request if the status is not a success. RemoveTagIfExists is the variant
// for a tag that may be gone already.
Routine TagsApiClient::RemoveTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId) const {
  return _client.Send({.Method = "DELETE",
                       .UrlTemplate = API_TAG_URL,
                       .RequiredArguments = RequiredSlugs(companySlug, teamSlug),
                       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"tagId", tagId.Text()}}});
}

Routine TagsApiClient::RemoveTagIfExists(const std::string& companySlug, const std::string& teamSlug,
                                         const TagViewModel& tag) const {
  // Needs the whole tag and not just its id, because the second routine searches around the tag's
  // last known position to find out whether it still exists.
  return DeleteRecordIfExists(RemoveTag(companySlug, teamSlug, tag.Id), ReloadTag(companySlug, teamSlug, tag));
}

}  // namespace plom
