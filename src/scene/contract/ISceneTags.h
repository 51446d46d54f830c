// Adds, finds and removes the tags in the scene.
#pragma once

#include "TagPreviewController.h"
#include "Texture.h"

namespace plom {

class ISceneTags {
 public:
  virtual ~ISceneTags() = default;
  TagSelectedEvent OnTagSelected;  // the user has tapped this tag

  // Adds a tag, or replaces the one with the same id. The altitude of tagLocation is measured from the terrain.
  virtual void CreateTag(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) = 0;
  // Return or remove a tag's marker. If the marker is not in the scene, both functions log an error, and GetTagById()
  // returns null.
  virtual Ref<TagPreviewController> GetTagById(const Guid& tagId) const = 0;
  virtual void RemoveTagFromScene(const Guid& tagId) = 0;
  // Removes the tag from the scene and deletes it on the server. A message tells the user the outcome.
  virtual void RemoveTag(const Guid& tagId) = 0;
  // Call this if the outcome of a change is unknown. Reloads the tags round the user now, and twice more within a
  // minute.
  virtual void ReloadTags() = 0;
  // Throws std::out_of_range for an unknown type.
  virtual TexturePtr GetTagImage(TagType type) const = 0;
};

}  // namespace plom
