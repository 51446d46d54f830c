// The screen on which the user moves a tag or edits its content. The tag in the scene changes only when the server has
// accepted the change.
#pragma once

#include "BaseTagCreationBehaviour.h"

namespace plom {

class TagEditingController : public BaseTagCreationBehaviour {
 public:
  // Call one of these methods before the first frame: to move the tag, or to edit its content.
  void InitializePlacement(const TagPtr& tag, const Ref<ICursorState>& cursorState);
  void InitializeEditing(const TagPtr& tag, const Ref<ICursorState>& cursorState);

  void OnEveryFrame() override;
  void OnDestroyed() override;

 protected:
  void SetupFsmTransitions() override;
  void CloseWithoutSending() override;

 private:
  void InitializeCommonComponents(const TagPtr& tag, const Ref<ICursorState>& cursorState);
  void HideTagMarker();
  Routine LoadStoredPhoto();
  Routine LoadStoredRecording();
  Routine SubmitContent();
  Routine SubmitLocation();
  Routine UpdateTag(std::optional<GeoCoordinate> newLocation);
  // Returns the tag to send: the fields that the user has changed, and all other fields as they are on the server.
  TagsApiClient::Tag MergeWithServerTag(const TagViewModel& serverTag) const;
  void Close(const TagPtr& tagToShow);  // closes this screen, and opens the card of tagToShow unless it is null

  TagPtr _savedTag;  // the tag as it was when this screen opened, or as last saved by this screen
  // The form's first content, and each content that was sent with an unknown outcome. Any of them may be on the server.
  // A field counts as unchanged if its value is the same in the form and in all these contents.
  std::vector<TagsApiClient::Tag> _possibleServerContents;
  Ref<TagPreviewController> _tagMarker;  // the tag's marker in the scene; hidden while this screen is open
  bool _isTagMarkerHidden = false;
  bool _isTagDeleted = false;  // true if a colleague has deleted the tag on the server
  Ref<SceneObject> _ghostTag;  // a transparent copy at the old position, while the user moves the tag
};

void BuildTagEditing(SceneObject& root);

}  // namespace plom
