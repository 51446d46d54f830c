// The tags that stand in the scene.
#pragma once

#include "TagPreviewController.h"
#include "Texture.h"

namespace plom {

class ISceneTags {
 public:
  virtual ~ISceneTags() = default;
  TagSelectedEvent OnTagSelected;  // whichever was tapped

  // Its altitude counts from the terrain. A tag of the same id gives way.
  virtual void CreateTag(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) = 0;
  // None, with a line in the log, for one that does not stand; removing it does nothing else then, either.
  virtual Ref<TagPreviewController> GetTagById(const Guid& tagId) const = 0;
  virtual void RemoveTagFromScene(const Guid& tagId) = 0;
  // From the organisation, too. The user is told how that went.
  virtual void RemoveTag(const Guid& tagId) = 0;
  // Nobody knows what became of a change: those round the user are read again, now and twice within a minute.
  virtual void ReloadTags() = 0;
  // std::out_of_range for a type without one.
  virtual TexturePtr GetTagImage(TagType type) const = 0;
};

}  // namespace plom
