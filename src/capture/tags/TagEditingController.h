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
  Routine UpdateTag(std::optional<GeoCoordinate> newPlace);
  // As the form has it; what the user has not touched comes from the record.
  TagsApiClient::Tag WithUntouchedOf(const TagViewModel& recorded) const;
  void Close(const TagPtr& offered);

  TagPtr _tag;  // as the organisation knows it
  // The form when it was opened, and at each try that got no answer. What was the same all along is untouched.
  std::vector<TagsApiClient::Tag> _held;
  Ref<TagPreviewController> _editableTag;  // as it stands in the scene
  bool _isTagHidden = false;
  bool _isGone = false;        // from the record
  Ref<SceneObject> _ghostTag;  // where it stands, while it is being moved
};

void BuildTagEditing(SceneObject& root);

}  // namespace plom
