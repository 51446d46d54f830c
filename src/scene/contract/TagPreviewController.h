// Base class of a tag's marker in the scene. The scene creates and places the markers.
#pragma once

#include "Component.h"
#include "ISurface.h"
#include "Tags.h"

namespace plom {

using TagPtr = std::shared_ptr<TagViewModel>;
using TagSelectedEvent = Event<const TagPtr&>;

class TagPreviewController : public Component {
 public:
  TagPtr TagModel;
  TagSelectedEvent TagSelected;

  virtual void Initialize(const TagPtr& tag, ISurface& landscape) {
    TagModel = tag;
    _landscape = &landscape;
  }
  bool IsUnderground() const { return Object().Position().y < _landscape->GetSurfacePoint(Object().Position()).y; }

 private:
  Ref<ISurface> _landscape;
};

}  // namespace plom
