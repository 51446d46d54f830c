// The screens on which the user creates a note to the office. A note has a photo or a video, and can have a comment, a
// voice message and a link to a placemark.
#pragma once

#include "CaptureLocator.h"
#include "CompaniesApiClient.h"
#include "ContentEditing.h"
#include "DialogScreenController.h"
#include "NoteMedia.h"
#include "RecordTimerController.h"
#include "SceneVideoRecorder.h"
#include "Sending.h"
#include "TransitionTableFsm.h"
#include "VoiceRecordController.h"

namespace plom {

enum class ReportState {
  CapturingPhoto,
  VideoRecording,
  ReportEditing,
  SendingNote,
  RecordingVoice,
  DismissChanges,
  End,
  LinkingReport
};
PLOM_DESCRIBE_ENUM(ReportState, CapturingPhoto, VideoRecording, ReportEditing, SendingNote, RecordingVoice,
                   DismissChanges, End, LinkingReport)

enum class ReportEvent {
  PhotoMade,
  RetakePhotoRequested,
  RetakeVideoRequested,
  NoteCreated,
  SendingDone,
  SendingFaulted,
  AddVoiceRequested,
  RecordVideoRequested,
  StopAudioRecordRequested,
  StopVideoRecordRequested,
  CancelVoiceRecordRequested,
  Canceled,
  LinkReportRequested,
  ReportLinked,
  RetakeCanceled
};
PLOM_DESCRIBE_ENUM(ReportEvent, PhotoMade, RetakePhotoRequested, RetakeVideoRequested, NoteCreated, SendingDone,
                   SendingFaulted, AddVoiceRequested, RecordVideoRequested, StopAudioRecordRequested,
                   StopVideoRecordRequested, CancelVoiceRecordRequested, Canceled, LinkReportRequested, ReportLinked,
                   RetakeCanceled)

class ReportCreationController : public Component {
 public:
  ReportCreationController();

  Event<> ReportingFinished;  // the note was sent or discarded; the listener closes the screen

  // Set by the function that builds the screen.
  Ref<SceneObject> CapturingScreen, VideoRecordingScreen, PhotoPreviewPanel, VideoPreviewPanel;
  Ref<ImageGraphic> PhotoPreview, VideoPreview;  // the images on the two preview panels
  Ref<ContentEditingUIContainer> CommentScreen;
  Ref<LinkerTagController> LinkReportScreen;
  Ref<VoiceRecordController> RecordScreen;
  Ref<RecordTimerController> VideoTimer;
  Ref<TextGraphic> VideoDurationText;
  Ref<DialogScreenController> Dialog;

  void Init(const Ref<ICursorState>& cursorState);

  void MakePhotoButtonPressed();
  void RecordVideoButtonPressed();
  void StopVideoRecordingButtonPressed();
  void RetakePhotoRequested() { TriggerEvent(ReportEvent::RetakePhotoRequested); }
  void RetakeVideoRequested() { TriggerEvent(ReportEvent::RetakeVideoRequested); }
  void RecordButtonPressed() { TriggerEvent(ReportEvent::AddVoiceRequested); }
  void StopButtonPressed() { RecordScreen->StopRecording(); }
  void CancelRecordingVoice();
  void LinkReportButtonClicked() { TriggerEvent(ReportEvent::LinkReportRequested); }
  void SubmitButtonPressed() { TriggerEvent(ReportEvent::NoteCreated); }
  void CancelButtonPressed();          // handles Close on the camera screen and Cancel on the link screen
  void DismissChangesButtonPressed();  // asks the user whether to discard the note
  void RemoveVoiceButtonClicked();
  void RemoveLinkButtonClicked();
  void ObjectSelected(const PlacemarkPtr& placemark);  // links the placemark to the note

  ReportState State() const { return _fsm.GetCurrentState(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;
  void OnDestroyed() override;

 private:
  void TriggerEvent(ReportEvent event) { _fsm.TriggerEvent(event, false); }
  void CreateStates();
  void AddTransitions();
  void FinishReporting() { ReportingFinished.Invoke(); }

  SceneObject& FormScreen() const { return CommentScreen->Object(); }
  // Both functions hide the current screen while they ask the user for a confirmation.
  void AskToRemove(const char* question, void (ReportCreationController::*remove)());
  void AskToDiscard(SceneObject& screen);

  void ShowMediaPreview();
  void DetermineMediaLocation(const NoteMediaPtr& media);
  static Routine TakePhoto(ReportCreationController* note);

  static Routine StartVideo(ReportCreationController* note);
  double ElapsedVideoSeconds() const;
  void HandleFinishedVideo(const NoteMediaPtr& video, const std::string& failure);

  void RequestVoiceRecording();
  void HandleVoiceRecordingEnd();
  void UpdateVoiceRow();
  void RemoveVoiceMessage();
  void ShowPermissionScreen();
  void RemovePlacemarkLink();

  void StartSendingNote();
  static Routine Send(ReportCreationController* note);
  static Routine WaitForFinishedVideo(ReportCreationController* note);
  static Routine SendMediaAndNote(ReportCreationController* note);
  static Routine UploadMedia(ReportCreationController* note);

  const LogPtr _log = LogManager::GetLogger<ReportCreationController>();
  TransitionTableFsm<ReportEvent, ReportState, ReportCreationController> _fsm;
  Ref<CaptureLocator> _captureLocator;
  std::vector<NoteMediaPtr> _media;  // the last one is sent; the others are kept until a later one is complete
  Ref<SceneVideoRecorder> _videoRecorder;
  NoteMediaPtr _currentVideo;  // null if no video is being recorded
  double _videoStartedAt = 0;
  bool _shouldKeepVoiceMessage = false;  // set when a recording is requested, cleared if the user cancels it
  PlacemarkPtr _linkedPlacemark;
  Sending _sending{*this};
};

void BuildReportCreation(SceneObject& root);

}  // namespace plom
