// Loads, creates, changes and deletes tags.
#pragma once

#include "RestClient.h"
#include "Tags.h"

namespace plom {

class TagsApiClient {
 public:
  TagsApiClient(std::string apiDomain, SessionPtr executionContext);

  struct Tag {
    std::string DeviceId;
    GeoCoordinate Location;
    TagType Type{};
    PlacemarkPtr LinkedObject;  // may be null
    std::string Comment;
    std::string PhotoUrl;  // this URL and the next one may be empty
    std::string RecordingUrl;
  };

  RoutineOf<std::vector<TagViewModel>> GetTagsInRadius(const std::string& companySlug, const std::string& teamSlug,
                                                       const GeoCoordinate& location, int radiusInMeters) const;
  // Loads the tag again by a search around its position. Throws RecordDeleted if the tag is not found.
  RoutineOf<TagViewModel> ReloadTag(const std::string& companySlug, const std::string& teamSlug,
                                    const TagViewModel& tag) const;
  RoutineOf<TagViewModel> CreateTag(const std::string& companySlug, const std::string& teamSlug, const Tag& tag) const;
  Routine UpdateTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId,
                    const Tag& tag) const;
  Routine RemoveTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId) const;
  // Like RemoveTag, but also succeeds if a colleague has deleted the tag already.
  Routine RemoveTagIfExists(const std::string& companySlug, const std::string& teamSlug, const TagViewModel& tag) const;

 private:
  RestClient _client;
};

}  // namespace plom
