// The screen on which a tag of the scene is moved, or its content changed. The tag stays as it is until the
// organisation has taken the change.
#pragma once

#include "BaseTagCreationBehaviour.h"

namespace plom {

class TagEditingController : public BaseTagCreationBehaviour {
 public:
  // One of them, before the first frame.
  void InitializePlacement(const TagPtr& tag, const Ref<ICursorState>& cursorState);
  void InitializeEditing(const TagPtr& tag, const Ref<ICursorState>& cursorState);

  void OnEveryFrame() override;
  void OnDestroyed() override;

 protected:
  void SetupFsmTransitions() override;
  void Discard() override;

 private:
  void InitializeCommonComponents(const TagPtr& tag, const Ref<ICursorState>& cursorState);
  void HideTag();
  Routine LoadStoredPhoto();
  Routine LoadStoredRecording();
  Routine SubmitContent();
  Routine SubmitPlace();
  Routine UpdateTag(TagViewModel changed);
  void Close(const TagPtr& offered);

  TagPtr _tag;  // as the organisation knows it
  Ref<TagPreviewController> _editableTag;  // as it stands in the scene
  bool _isTagHidden = false;
  Ref<SceneObject> _ghostTag;  // where it stands, while it is being moved
};

void BuildTagEditing(SceneObject& root);

}  // namespace plom
