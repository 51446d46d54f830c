// The common part of the screens that create and change tags: the tag's preview in the scene, the form with its photo,
// voice message and link, and sending. If sending fails, the user can try again with the same input.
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
  NextStepRequested,    // the user has chosen the position
  SubmissionRequested,  // separate from NextStepRequested: else a double tap on "Place" would send an empty tag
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

  plom::Event<> OnCloseRequested;  // the tag was sent or discarded; raised only once

  // Set by the function that builds the screen.
  Ref<CameraTranslationControl> PositionTranslationScreen;
  Ref<ContentEditingUIContainer> Content;
  std::vector<TagToggle> Toggles;
  Ref<SceneObject> CapturingScreen;
  Ref<Button> MakePhotoButton, CancelPhotoButton;
  Ref<VoiceRecordController> VoiceRecorder;
  Ref<LinkerTagController> LinkScreen;
  Ref<DialogScreenController> Dialog;

  State CurrentState() const { return _fsm.GetCurrentState(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnDestroyed() override;

 protected:
  BaseTagCreationBehaviour();

  virtual void SetupFsmTransitions() = 0;  // adds the transitions between choosing the position, the form and sending
  virtual void CloseWithoutSending() = 0;

  SceneObject& TagPreview();  // the tag's preview in the scene; created on first use
  // Runs the routine that sends the tag, and shows a message about the outcome. After a failure, the user returns to
  // the previous step: the form, or the choice of the position if a tag is moved. successKey is a localisation key.
  void RunSendingRoutine(std::function<Routine()> send, const char* successKey, std::function<void()> onSent);
  // Uploads the photo and the voice message, except files that an earlier attempt has already uploaded.
  Routine UploadMedia();
  // Returns the tag with the content that the user has entered, but without a location.
  TagsApiClient::Tag CreateTagFromForm() const;
  GeoCoordinate GetTagGeocoordinate(const Vector3& tagPosition) const;  // altitude: metres above the ground
  void CreateTag(const TagPtr& tag) const;  // adds the tag's marker to the scene, or replaces the old marker
  void TypeChanged(TagType type);
  void SetLinkedPlacemark(const PlacemarkPtr& placemark);

  using Fsm = TransitionTableFsm<Event, State, BaseTagCreationBehaviour>;
  Fsm _fsm;
  const LogPtr _log;
  TagType _tagType = TagType::Comment;
  std::shared_ptr<void> _reliefVisibilityToken;  // keeps the relief of the ground visible
  PlacemarkPtr _linkedPlacemark;                 // null if the tag is not linked to a placemark
  ScreenshotCreator _photo;
  Sending _sending{*this};

 private:
  auto CreateEventTrigger(Event event) {
    return [this, event] { _fsm.TriggerEvent(event); };
  }
  void ConnectPhotoButtons();
  void ConnectVoiceButtons();
  void ConnectLinkButtons();
  void CreateStates();
  void AddEditingTransitions();  // between the form and the screens for photo, voice message and link
  void TakePhoto();
  void AskToRemove(std::function<void()> remove);
  void AskToDiscard();

  Ref<SceneObject> _tagPreview;
};

// Adds all widgets of a screen to its root, and connects them with tagScreen, which is a component of the root.
void BuildTagScreen(SceneObject& root, BaseTagCreationBehaviour& tagScreen, std::string placeCaption);

}  // namespace plom
