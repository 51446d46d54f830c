// What placing a new tag and changing one have in common: the sign in front of the camera, the sheet with the tag's
// content, the photo, the voice message and the link, and their way to the organisation. Whatever cannot be sent stays
// on the screen.
#pragma once

#include "CameraTranslationControl.h"
#include "ContentEditing.h"
#include "DialogScreenController.h"
#include "ISceneTags.h"
#include "ScreenshotCreator.h"
#include "Sending.h"
#include "TagsApiClient.h"
#include "TransitionTableFsm.h"
#include "VoiceRecordController.h"

namespace plom {

enum class TagCreationState {
  PositionTranslation,
  ContentEditing,
  CapturingPhoto,
  RecordingVoice,
  Submitting,
  LinkingTag
};
PLOM_DESCRIBE_ENUM(TagCreationState, PositionTranslation, ContentEditing, CapturingPhoto, RecordingVoice, Submitting,
                   LinkingTag)
enum class TagCreationEvent {
  NextStepRequested,    // the place is chosen
  SubmissionRequested,  // its own event: a second tap on the place's button must not send an empty tag
  Canceled,
  PhotoMade,
  AddVoiceRequested,
  StopAudioRecordRequested,
  AudioRecordStopped,
  RetakePhotoRequested,
  TagContentPrepared,
  LinkTagRequested,
  TagLinked,
  CancelVoiceRecordRequested,
  Fallback
};
PLOM_DESCRIBE_ENUM(TagCreationEvent, NextStepRequested, SubmissionRequested, Canceled, PhotoMade, AddVoiceRequested,
                   StopAudioRecordRequested, AudioRecordStopped, RetakePhotoRequested, TagContentPrepared,
                   LinkTagRequested, TagLinked, CancelVoiceRecordRequested, Fallback)

class BaseTagCreationBehaviour : public Component {
 public:
  using State = TagCreationState;
  using Event = TagCreationEvent;
  static constexpr const char *IMAGE_MEDIA_TYPE = "TagsImage", *AUDIO_MEDIA_TYPE = "TagsAudio";

  plom::Event<> OnCloseRequested;  // once, when all is done

  // What the template is made of.
  Ref<CameraTranslationControl> PositionTranslationScreen;
  Ref<ContentEditingUIContainer> Content;
  std::vector<TagToggle> Toggles;
  Ref<SceneObject> CapturingScreen;
  Ref<Button> MakePhotoButton, CancelPhotoButton;
  Ref<VoiceRecordController> VoiceRecorder;
  Ref<LinkerTagController> Linker;
  Ref<DialogScreenController> Dialog;

  State CurrentState() const { return _fsm.GetCurrentState(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnDestroyed() override;

 protected:
  BaseTagCreationBehaviour();

  virtual void SetupFsmTransitions() = 0;  // the way from placing to sending
  virtual void Discard() = 0;

  SceneObject& PreviewInstance();  // the sign that is placed; made on first use
  // Sends the tag and puts it into the scene. A failure leads back to the state from which it was sent.
  void Submit(std::function<Routine()> begin, const char* successTerm, std::function<void()> onSent);
  // Uploads what is new, first the photo. What the organisation has already keeps its address.
  Routine UploadMedia();
  // As the user has made it, but for its place.
  TagsApiClient::Tag CreateTagData() const;
  GeoCoordinate GetTagGeocoordinate(const Vector3& tagPosition) const;
  void CreateTag(const TagPtr& tag) const;
  void TypeChanged(TagType type);
  void ShowLink(const PlacemarkPtr& placemark);

  using Fsm = TransitionTableFsm<Event, State, BaseTagCreationBehaviour>;
  Fsm _fsm;
  const LogPtr _log;
  TagType _type = TagType::Comment;
  std::shared_ptr<void> _relief;  // shown while a tag is placed
  PlacemarkPtr _linkedPlacemark;  // or none
  ScreenshotCreator _photo;
  Sending _sending{*this};

 private:
  auto Raise(Event event) {
    return [this, event] { _fsm.TriggerEvent(event); };
  }
  void ListenToPhoto();
  void ListenToVoice();
  void ListenToLink();
  void DescribeStates();
  void DescribeEditing();  // the ways from the form to photo, voice and link, and back
  void MakePhoto();
  void AskToRemove(std::function<void()> remove);
  void AskToDiscard();

  Ref<SceneObject> _previewInstance;
};

// Adds the screen's parts below its root, on which the flow stands already.
void BuildTagScreen(SceneObject& root, BaseTagCreationBehaviour& flow, std::string placeCaption);

}  // namespace plom
