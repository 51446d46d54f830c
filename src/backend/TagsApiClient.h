// Tags that users leave in the field.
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
    PlacemarkPtr LinkedObject;  // or none
    std::string Comment;
    std::string PhotoUrl;  // addresses of uploaded files; empty for none
    std::string RecordingUrl;
  };

  RoutineOf<std::vector<TagViewModel>> GetTagsInRadius(const std::string& companySlug, const std::string& teamSlug,
                                                       const GeoCoordinate& location, int radiusInMeters) const;
  // As it is on record now, found round its own place; RecordDeleted when it is not there any more.
  RoutineOf<TagViewModel> ReloadTag(const std::string& companySlug, const std::string& teamSlug,
                                    const TagViewModel& tag) const;
  RoutineOf<TagViewModel> CreateTag(const std::string& companySlug, const std::string& teamSlug, const Tag& tag) const;
  Routine UpdateTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId,
                    const Tag& tag) const;
  Routine RemoveTag(const std::string& companySlug, const std::string& teamSlug, const Guid& tagId) const;
  // The same, but it also succeeds when a colleague has resolved it already.
  Routine ResolveTag(const std::string& companySlug, const std::string& teamSlug, const TagViewModel& tag) const;

 private:
  RestClient _client;
};

}  // namespace plom
