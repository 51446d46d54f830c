// The base of a tag's marker in the scene. The room of tags derives its own, and the scene places it.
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
