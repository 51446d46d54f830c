// What stands in the scene for a tag: its sign, which is tapped, and how deep below the ground it lies.
#pragma once

#include "HoverHelper.h"
#include "IDepthIndicator.h"
#include "Rays.h"
#include "TagPreviewController.h"

namespace plom {

class MobileTagController : public TagPreviewController {
 public:
  void Initialize(const TagPtr& tag, ISurface& landscape) override;
  void ChangeTagType(TagType type);
};

// While the cursor rests on the tag, a bar leads from it to the ground.
class TagIndicatorController : public Component, public IIndicatorController, public IFocusListener {
 public:
  // Builds an object with an IDepthIndicatorController. Without one nothing is shown.
  inline static Template DepthIndicator = nullptr;

  std::optional<double> GetDepth() const override;
  void OnFocusEnter() override { _isInFocus = true; }
  void OnFocusExit() override;

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDisabled() override { OnFocusExit(); }

 private:
  bool _isInFocus = false;
  Ref<SceneObject> _indicator;
};

// A line between an object and the ground below or above it.
class LineToSurfaceDrawer : public Component {
 public:
  void Initialize(ISurface& surface, SceneObject& tag);
  void OnEveryFrame() override;

 private:
  Ref<ISurface> _surface;
  Ref<SceneObject> _tag;
};

// For the scene, which places it.
void BuildTagMarker(SceneObject& root);
// Of a tag that is being placed: the sign alone, which no finger and no cursor hits.
void BuildTagSign(SceneObject& root);
LineToSurfaceDrawer& AddLineToSurface(SceneObject& marker, ISurface& surface);

}  // namespace plom
