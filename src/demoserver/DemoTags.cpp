// Tags and notes: what was left in the scene.
#include "DemoService.h"

namespace plom {
namespace {

class TagsService : public DemoService {
 public:
  explicit TagsService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("GET", "/api/companies/{}/teams/{}/tags/inradius", Identity, &TagsService::ListTags);
    Add("POST", "/api/companies/{}/teams/{}/tags", Identity, &TagsService::CreateTag);
    Add("PUT", "/api/companies/{}/teams/{}/tags/{}", Identity, &TagsService::ChangeTag);
    Add("DELETE", "/api/companies/{}/teams/{}/tags/{}", Identity, &TagsService::DeleteTag);
  }

 private:
  Answer ListTags(const Call& call) {
    const SitePoint centre = Site.PointOf(call.Number("latitude"), call.Number("longitude"));
    std::vector<TagViewModel> tags;
    for (const TagViewModel& tag : Site.Tags) {
      if (tag.CompanyId != TeamOf(call).Id || tag.TeamId != call.Parts[1]) continue;
      const SitePoint place = Site.PointOf(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
      if (std::hypot(place.East - centre.East, place.North - centre.North) <= call.Number("radiusInMeters"))
        tags.push_back(tag);
    }
    return Of(tags);
  }

  void Fill(TagViewModel& tag, const TagCreateViewModel& from) {
    tag.GeoLocation = {from.GeoLocation.Latitude, from.GeoLocation.Longitude, from.GeoLocation.Altitude};
    tag.CreatorDevice = from.CreatorDevice;
    tag.Type = from.Type;
    tag.Comment = from.Comment.value_or("");
    tag.Photo = from.Photo.value_or("");
    tag.Recording = from.Recording.value_or("");
    tag.ObjectId = from.ObjectId.value_or("");
    tag.ObjectType = from.ObjectType ? std::to_string(static_cast<int>(*from.ObjectType)) : "";
    tag.LayerId = from.LayerId;
    tag.LayerName = from.LayerName.value_or("");
    tag.DataSourceSlug = from.DataSourceSlug.value_or("");
    tag.DataSourceId = from.DataSourceId;
    tag.LastUpdatedAtUtc = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
  }

  Answer CreateTag(const Call& call) {
    TagViewModel tag;
    Fill(tag, Read<TagCreateViewModel>(call.Body()));
    tag.Id = Guid::New();
    tag.CompanyId = TeamOf(call).Id;
    tag.TeamId = call.Parts[1];
    tag.CreatedAtUtc = tag.LastUpdatedAtUtc;
    Site.Tags.push_back(tag);
    return Of(tag);
  }

  TagViewModel& TagOf(const Call& call) {
    for (TagViewModel& tag : Site.Tags)
      if (tag.Id == Guid::Parse(call.Parts[2])) return tag;
    throw Refusal{404, "There is no such tag."};
  }
  Answer ChangeTag(const Call& call) {
    Fill(TagOf(call), Read<TagCreateViewModel>(call.Body()));
    return {204, ""};
  }
  Answer DeleteTag(const Call& call) {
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
