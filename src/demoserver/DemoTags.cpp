// Stores the tags that users create, changes and deletes them, and finds them near a position.
#include "DemoService.h"

namespace plom {
namespace {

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
  ServiceResponse ListTags(const Call& call) {
    const SitePoint searchCentre = Site.PointOf(call.NumberParameter("latitude"), call.NumberParameter("longitude"));
    std::vector<TagViewModel> tags;
    for (const TagViewModel& tag : Site.Tags) {
      if (tag.CompanyId != TeamOf(call).Id || tag.TeamId != call.Arguments[1]) continue;
      const SitePoint position = Site.PointOf(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
      if (std::hypot(position.East - searchCentre.East, position.North - searchCentre.North) <=
          call.NumberParameter("radiusInMeters"))
        tags.push_back(tag);
    }
    return JsonResponse(tags);
  }

  void CopyRequestToTag(TagViewModel& tag, const TagCreateViewModel& request) {
    tag.GeoLocation = {request.GeoLocation.Latitude, request.GeoLocation.Longitude, request.GeoLocation.Altitude};
    tag.CreatorDevice = request.CreatorDevice;
    tag.Type = request.Type;
    tag.Comment = request.Comment.value_or("");
    tag.Photo = request.Photo.value_or("");
    tag.Recording = request.Recording.value_or("");
    tag.ObjectId = request.ObjectId.value_or("");
    tag.ObjectType = request.ObjectType ? std::to_string(static_cast<int>(*request.ObjectType)) : "";
    tag.LayerId = request.LayerId;
    tag.LayerName = request.LayerName.value_or("");
    tag.DataSourceSlug = request.DataSourceSlug.value_or("");
    tag.DataSourceId = request.DataSourceId;
    tag.LastUpdatedAtUtc = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
  }

  ServiceResponse CreateTag(const Call& call) {
    TagViewModel tag;
    CopyRequestToTag(tag, ParseBody<TagCreateViewModel>(call.Body()));
    tag.Id = Guid::New();
    tag.CompanyId = TeamOf(call).Id;
    tag.TeamId = call.Arguments[1];
    tag.CreatedAtUtc = tag.LastUpdatedAtUtc;
    Site.Tags.push_back(tag);
    return JsonResponse(tag);
  }

  TagViewModel& TagOf(const Call& call) {
    for (TagViewModel& tag : Site.Tags)
      if (tag.Id == Guid::Parse(call.Arguments[2])) return tag;
    throw HttpError{404, "There is no such tag."};
  }
  ServiceResponse ChangeTag(const Call& call) {
    CopyRequestToTag(TagOf(call), ParseBody<TagCreateViewModel>(call.Body()));
    return {204, ""};
  }
  ServiceResponse DeleteTag(const Call& call) {
    const Guid id = TagOf(call).Id;
    std::erase_if(Site.Tags, [&](const TagViewModel& tag) { return tag.Id == id; });
    return {204, ""};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeTagsService(DemoOrganisation& organisation) {
  return std::make_unique<TagsService>(organisation);
}

}  // namespace plom
