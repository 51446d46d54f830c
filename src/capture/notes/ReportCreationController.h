// A note to the office: a photo or a film of what is wrong, and what the user says, writes and points at about it.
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

  Event<> ReportingFinished;  // sent or discarded: the screen can go

  // What the template is made of.
  Ref<SceneObject> CapturingScreen, VideoRecordingScreen, PhotoPreviewPanel, VideoPreviewPanel;
  Ref<ImageGraphic> PhotoPreview, VideoPreview;  // on these panels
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
  void CancelButtonPressed();  // on the camera's screen and on that of the link
  void DismissChangesButtonPressed();
  void RemoveVoiceButtonClicked();
  void RemoveLinkButtonClicked();
  void ObjectSelected(const PlacemarkPtr& model);

  ReportState State() const { return _fsm.GetCurrentState(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;
  void OnDestroyed() override;

 private:
  void TriggerEvent(ReportEvent event) { _fsm.TriggerEvent(event, false); }
  void DescribeStates();
  void DescribeRows();
  void FinishReporting() { ReportingFinished.Invoke(); }

  SceneObject& EditingScreen() const { return CommentScreen->Object(); }
  void AskToRemove(const char* question, void (ReportCreationController::*remove)());  // on the form
  void AskToDiscard(SceneObject& below);

  void ShowPicture();
  void KeepViewpoint(const NoteMediaPtr& picture);
  static Routine TakePhoto(ReportCreationController* note);

  static Routine StartFilm(ReportCreationController* note);
  double FilmedSeconds() const;
  void KeepFilm(const NoteMediaPtr& film, const std::string& failure);

  void AskForMicrophone();
  void EndVoice();
  void KeepVoice();
  void RemoveVoice();
  void ShowPermissionScreen();
  void RemoveLink();

  void StartSending();
  static Routine Send(ReportCreationController* note);
  static Routine AwaitFilm(ReportCreationController* note);
  static Routine SendFilmed(ReportCreationController* note);
  static Routine UploadMedia(ReportCreationController* note);

  const LogPtr _log = LogManager::GetLogger<ReportCreationController>();
  TransitionTableFsm<ReportEvent, ReportState, ReportCreationController> _fsm;
  Ref<CaptureLocator> _captureLocator;
  std::vector<NoteMediaPtr> _pictures;  // the last one is the note's; the former stay until it is whole
  Ref<SceneVideoRecorder> _recorder;
  NoteMediaPtr _filmed;     // while it runs
  double _filmedSince = 0;  // seconds
  bool _isVoiceWanted = false;
  PlacemarkPtr _linkedPlacemark;
  Sending _sending{*this};
};

void BuildReportCreation(SceneObject& root);

}  // namespace plom
