#include "TagsApiClient.h"

#include "LogManager.h"
#include "ReadValidRecords.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr const char* API_TAG_CREATE_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags?api-version={api-version}";
constexpr const char* API_TAGS_GET_IN_RADIUS_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags/inradius?api-version={api-version}&latitude={latitude}"
    "&longitude={longitude}&radiusInMeters={radiusInMeters}";
constexpr const char* API_TAG_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/tags/{tagId}?api-version={api-version}";

std::vector<RequiredArgument> Slugs(const std::string& companySlug, const std::string& teamSlug) {
  return {{"companySlug", companySlug}, {"companySlug", teamSlug}};
}

std::string BodyOf(const TagsApiClient::Tag& tag) {
  TagCreateViewModel body(tag.LinkedObject);
  body.GeoLocation = tag.Location;
  body.CreatorDevice = tag.DeviceId;
  body.Type = tag.Type;
  body.Comment = tag.Comment;
  body.Photo = tag.PhotoUrl;
  body.Recording = tag.RecordingUrl;
  return ToJson(body);
}

// Skips invalid tags, and tags that are marked as deleted.
RoutineOf<std::vector<TagViewModel>> ReadTags(RoutineOf<HttpResponsePtr> searching) {
  const auto task = AsTask(std::move(searching));
  co_yield task.Run();
  const HttpResponsePtr response = task.Result();
  std::vector<TagViewModel> tags;
  if (!response->Body.empty()) tags = ReadValidRecords<TagViewModel>(JsonDocument(response->Body).Root(), "A tag");
  std::erase_if(tags, [](const TagViewModel& tag) { return tag.IsDeleted; });
  co_yield tags;
}

RoutineOf<TagViewModel> FindTag(Guid id, RoutineOf<std::vector<TagViewModel>> searching) {
  const auto task = AsTask(std::move(searching));
  co_yield task.Run();
  const std::vector<TagViewModel> tags = task.Result();
  const auto found = std::ranges::find(tags, id, &TagViewModel::Id);
  if (found == tags.end()) throw RecordDeleted();
  co_yield TagViewModel(*found);
}

}  // namespace

TagsApiClient::TagsApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              ApiVersionParameter(*LogManager::GetLogger<TagsApiClient>())) {}

RoutineOf<std::vector<TagViewModel>> TagsApiClient::GetTagsInRadius(const std::string& companySlug,
                                                                    const std::string& teamSlug,
                                                                    const GeoCoordinate& location,
                                                                    int radiusInMeters) const {
  return ReadTags(_client.Send({.Resource = API_TAGS_GET_IN_RADIUS_URL,
                                .Required = Slugs(companySlug, teamSlug),
                                .Parameters = {{"companySlug", companySlug},
                                               {"teamSlug", teamSlug},
                                               {"latitude", NumberText(location.Latitude)},
                                               {"longitude", NumberText(location.Longitude)},
                                               {"radiusInMeters", std::to_string(radiusInMeters)}}}));
}

RoutineOf<TagViewModel> TagsApiClient::ReloadTag(const std::string& companySlug, const std::string& teamSlug,
                                                 const TagViewModel& tag) const {
  constexpr int RADIUS = 100;  // metres around the old position, as a colleague may have moved the tag
  const GeoCoordinate place(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
  return FindTag(tag.Id, GetTagsInRadius(companySlug, teamSlug, place, RADIUS));
}

RoutineOf<TagViewModel> TagsApiClient::CreateTag(const std::string& companySlug, const std::string& teamSlug,
                                                 const Tag& tag) const {
  return _client.Read<TagViewModel>({.Method = "POST",
                                     .Resource = API_TAG_CREATE_URL,
                                     .Required = Slugs(companySlug, teamSlug),
                                     .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
                                     .Body = BodyOf(tag)});
}

Routine TagsApiClient::UpdateTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId,
                                 const Tag& tag) const {
  return _client.Send({.Method = "PUT",
                       .Resource = API_TAG_URL,
                       .Required = Slugs(companySlug, teamSlug),
                       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"tagId", tagId.Text()}},
                       .Body = BodyOf(tag)});
}

Routine TagsApiClient::RemoveTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId) const {
  return _client.Send({.Method = "DELETE",
                       .Resource = API_TAG_URL,
                       .Required = Slugs(companySlug, teamSlug),
                       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"tagId", tagId.Text()}}});
}

Routine TagsApiClient::ResolveTag(const std::string& companySlug, const std::string& teamSlug,
                                  const TagViewModel& tag) const {
  return RemoveIfExists(RemoveTag(companySlug, teamSlug, tag.Id), ReloadTag(companySlug, teamSlug, tag));
}

}  // namespace plom
