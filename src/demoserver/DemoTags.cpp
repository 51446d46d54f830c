// Stores the tags that users create, changes and deletes them, and finds them near a position.
#include "DemoService.h"

namespace plom {
namespace {

// Keeps tags in the site's shared list, Site.Tags, which each handler reads or changes directly.
// Creating and changing a tag share one copy step for the fields a client may set, while the id,
// company, team and creation time are set only on creation. Changing and deleting first look the
// tag up by the id in the path, and an unknown id ends the request with a 404.
class TagsService : public DemoService {
 public:
  explicit TagsService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("GET", "/api/companies/{}/teams/{}/tags/inradius", Identity, &TagsService::ListTags);
    AddRoute("POST", "/api/companies/{}/teams/{}/tags", Identity, &TagsService::CreateTag);
    AddRoute("PUT", "/api/companies/{}/teams/{}/tags/{}", Identity, &TagsService::ChangeTag);
    AddRoute("DELETE", "/api/companies/{}/teams/{}/tags/{}", Identity, &TagsService::DeleteTag);
  }

 private:
  ServiceResponse ListTags(const ApiCall& apiCall) {
    const SitePoint searchCentre = Site.ToSitePoint(apiCall.QueryNumber("latitude"), apiCall.QueryNumber("longitude"));
    std::vector<TagViewModel> tags;
    for (const TagViewModel& tag : Site.Tags) {
      if (tag.CompanyId != FindRequestedTeam(apiCall).Id || tag.TeamId != apiCall.PathArguments[1]) continue;
      const SitePoint tagPosition = Site.ToSitePoint(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
      // Distance is measured in metres on the site's plane, ignoring altitude, and the limit is
      // inclusive: a tag 3 m east and 4 m north of the centre is found with a radius of 5.
      if (std::hypot(tagPosition.East - searchCentre.East, tagPosition.North - searchCentre.North) <=
          apiCall.QueryNumber("radiusInMeters"))
        tags.push_back(tag);
    }
    return JsonResponse(tags);
  }

  // Optional fields that the request omits become empty, so a change replaces the earlier values
  // instead of merging with them.
  void CopyRequestToTag(TagViewModel& tag, const TagCreateViewModel& request) {
    tag.GeoLocation = {request.GeoLocation.Latitude, request.GeoLocation.Longitude, request.GeoLocation.Altitude};
    tag.CreatorDevice = request.CreatorDevice;
    tag.Type = request.Type;
    tag.Comment = request.Comment.value_or("");
    tag.Photo = request.Photo.value_or("");
    tag.Recording = request.Recording.value_or("");
    tag.ObjectId = request.ObjectId.value_or("");
    // The type is stored as the decimal text of its enum value, so 3 becomes "3".
    tag.ObjectType = request.ObjectType ? std::to_string(static_cast<int>(*request.ObjectType)) : "";
    tag.LayerId = request.LayerId;
    tag.LayerName = request.LayerName.value_or("");
    tag.DataSourceSlug = request.DataSourceSlug.value_or("");
    tag.DataSourceId = request.DataSourceId;
    tag.LastUpdatedAtUtc = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
  }

  ServiceResponse CreateTag(const ApiCall& apiCall) {
    TagViewModel tag;
    CopyRequestToTag(tag, ParseBody<TagCreateViewModel>(apiCall.Body()));
    tag.Id = Guid::New();
    tag.CompanyId = FindRequestedTeam(apiCall).Id;
    tag.TeamId = apiCall.PathArguments[1];
    // Must follow the copy step, which sets the update time; a new tag thus has two equal times.
    tag.CreatedAtUtc = tag.LastUpdatedAtUtc;
    Site.Tags.push_back(tag);
    return JsonResponse(tag);
  }

  // The returned reference points into Site.Tags, so it must not be used after tags are added or
  // erased.
  TagViewModel& FindRequestedTag(const ApiCall& apiCall) {
    for (TagViewModel& tag : Site.Tags)
      if (tag.Id == Guid::Parse(apiCall.PathArguments[2])) return tag;
    throw HttpError{404, "There is no such tag."};
  }
  ServiceResponse ChangeTag(const ApiCall& apiCall) {
    CopyRequestToTag(FindRequestedTag(apiCall), ParseBody<TagCreateViewModel>(apiCall.Body()));
    return {204, ""};
  }
  ServiceResponse DeleteTag(const ApiCall& apiCall) {
    // The id is copied because erasing moves later tags forward, which would change what a
    // reference refers to during the comparison.
    const Guid tagId = FindRequestedTag(apiCall).Id;
    std::erase_if(Site.Tags, [&](const TagViewModel& tag) { return tag.Id == tagId; });
    return {204, ""};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeTagsService(DemoOrganisation& organisation) {
  return std::make_unique<TagsService>(organisation);
}

}  // namespace plom
