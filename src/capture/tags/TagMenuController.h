// The card of the selected tag. It shows the device and the date, the comment, the photo, the voice message and the
// linked placemark.
#pragma once

#include "AudioPlayer.h"
#include "ContentEditing.h"
#include "ISceneTags.h"

namespace plom {

class TagMenuController : public Component {
 public:
  GuidEvent TagUpdateRequested, TagMoveRequested;  // argument: the tag's id
  Event<> PanelHidden;                             // raised by Close()

  // Set by the function that builds the screen.
  Ref<RectTransform> Panel;
  Ref<ImageGraphic> TypeIcon, PhotoPreview, FullScreenPhoto;
  Ref<TextGraphic> CreatorDevice, LastUpdateText, Comment;
  Ref<AudioPlayer> VoiceMessagePlayer;
  Ref<LinkedPlacemarkPreviewController> LinkedPlacemark;
  Ref<Toggle> ResolveToggle;

  void Initialize(const TagPtr& tag);
  const Guid& Id() const { return _tag->Id; }
  // Closes the card. If the user has switched ResolveToggle on, this also deletes the tag.
  void Close();
  void ShowPhotoPreview();  // fills the screen with the photo; does nothing until the photo is loaded
  void HidePhotoPreview();  // shows the card again

  void OnEveryFrame() override;

 private:
  Routine LoadAndShowPhoto(std::string url);
  Routine LoadVoiceMessage(std::string url);

  TagPtr _tag;
};

void BuildTagMenu(SceneObject& root);

}  // namespace plom
