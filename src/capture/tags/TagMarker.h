// The marker of a tag in the scene: a sign that the user can tap, and lines that show its height above the ground.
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

// Shows a vertical bar between the tag and the ground while the cursor is on the tag.
class TagIndicatorController : public Component, public IIndicatorController, public IFocusListener {
 public:
  // The function that builds the bar with its IDepthIndicatorController. While this function is null, no bar is shown.
  inline static Template DepthIndicatorTemplate = nullptr;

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

// Draws a line between a tag and the ground below or above it.
class LineToSurfaceDrawer : public Component {
 public:
  void Initialize(ISurface& surface, SceneObject& tag);
  void OnEveryFrame() override;

 private:
  Ref<ISurface> _surface;
  Ref<SceneObject> _tagObject;
};

// Builds the marker of a tag. SceneTags::MarkerTemplate needs this function.
void BuildTagMarker(SceneObject& root);
// Builds only the sign, for the preview of a tag. It does not react to taps, and the cursor ignores it.
void BuildTagSign(SceneObject& root);
LineToSurfaceDrawer& AddLineToSurface(SceneObject& marker, ISurface& surface);

}  // namespace plom
