// The card of a tag that was tapped: who left it and when, its comment, photo, voice message and link.
#pragma once

#include "AudioPlayer.h"
#include "ContentEditing.h"
#include "ISceneTags.h"

namespace plom {

class TagMenuController : public Component {
 public:
  GuidEvent TagUpdateRequested, TagMoveRequested;  // with the tag's id
  Event<> PanelHidden;                             // the user has closed it

  // What the template is made of.
  Ref<RectTransform> Panel;
  Ref<ImageGraphic> TypeIcon, PhotoPreview, FullScreenPhoto;
  Ref<TextGraphic> CreatorDevice, CreationDate, Comment;
  Ref<AudioPlayer> Player;
  Ref<LinkedPlacemarkPreviewController> LinkedPlacemark;
  Ref<Toggle> ResolveToggle;

  void Initialize(const TagPtr& tag);
  const Guid& Id() const { return _tag->Id; }
  // Resolves the tag when the user has said so.
  void Close();
  void ShowPhotoPreview();
  void HidePhotoPreview();

  void OnEveryFrame() override;

 private:
  Routine LoadPhotoOf(std::string url);
  Routine LoadRecordingOf(std::string url);

  TagPtr _tag;
};

void BuildTagMenu(SceneObject& root);

}  // namespace plom
