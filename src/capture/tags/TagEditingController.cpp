/*
 * Moves an existing tag or changes its content. InitializePlacement() and InitializeEditing() are
 * the two ways in; both fill the form, remember its content and hide the tag's marker. Both ways
 * of sending end in UpdateTag(), which reloads the tag, merges the form into it and replaces the
 * marker. Closing brings the marker back before the scene is told, and may then open the tag's
 * card.
 */
#include "TagEditingController.h"

#include "AppSettings.h"
#include "Clock.h"
#include "ExecutionContext.h"
#include "IPlacemarksManager.h"
#include "ISceneManager.h"
#include "Localisation.h"
#include "Refusal.h"
#include "Renderer.h"
#include "StoredMedia.h"
#include "TagMarker.h"

namespace plom {
namespace {

constexpr float GHOST_TAG_ALPHA = 0.4f;

// Reads the number that UpdateTag() writes as text, or else the name of a type in upper or lower
// case. Other texts give Unknown.
ObjectType ParseObjectType(const std::string& text) {
  if (const auto number = ParseInteger(text)) return static_cast<ObjectType>(*number);
  for (const auto& [type, name] : EnumEntries<ObjectType>())
    if (EqualsIgnoreCase(name, text)) return type;
  return ObjectType::Unknown;
}

// Returns the placemark to which the tag is linked. If it is not loaded, only the values that the tag contains are set.
PlacemarkPtr LinkedPlacemarkOf(const TagViewModel& tag) {
  // A placemark is identified by its data source together with its id, so a tag that lacks either
  // one counts as not linked.
  if (tag.ObjectId.empty() || !tag.DataSourceId) return nullptr;
  if (const auto loadedPlacemark = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(*tag.DataSourceId, tag.ObjectId))
    return loadedPlacemark->PlacemarkViewModel;
  const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  placemark->Id = tag.ObjectId;
  placemark->ObjectType = ParseObjectType(tag.ObjectType);
  placemark->FeatureLayerConfigurationId = tag.LayerId.value_or(Guid());
  placemark->LayerName = tag.LayerName;
  placemark->DataSourceSlug = tag.DataSourceSlug;
  placemark->DataSourceId = *tag.DataSourceId;
  return placemark;
}

}  // namespace

void TagEditingController::InitializeCommonComponents(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  LinkScreen->Initialize(cursorState);
  _savedTag = tag;
  // Only the URLs are set here, also when the tag is just moved. InitializeEditing() loads the
  // files themselves.
  _photo.FileUrl = tag->Photo;
  VoiceRecorder->FileUrl = tag->Recording;
  SetLinkedPlacemark(LinkedPlacemarkOf(*tag));
  Content->TextNoteInputField->SetTextSilently(tag->Comment);
  for (const TagToggle& toggle : Toggles) toggle.Toggle->SetOnSilently(toggle.TagType == tag->Type);
  TypeChanged(tag->Type);
  // Must come after all fields are filled. MergeWithServerTag() compares the form with this copy,
  // and a field filled later would look like a change by the user.
  _possibleServerContents = {CreateTagFromForm()};
  // Has to run before the preview is placed, because it looks up _tagMarker.
  HideTagMarker();
  // Places the preview at the tag's marker, or at the stored location if the marker was removed in the meantime.
  const GeoCoordinate location(tag->GeoLocation.Latitude, tag->GeoLocation.Longitude);
  TagPreview().SetPosition(_tagMarker ? _tagMarker->Object().Position()
                                      : SingletonOf<ISceneReferenceFrame>().GeoCoordinateToWorld(location));
}

void TagEditingController::HideTagMarker() {
  _tagMarker = SingletonOf<ISceneManager>().GetTagById(_savedTag->Id);
  // Records that a marker was found and hidden. If _tagMarker is empty while this is set, the
  // hidden marker has gone, and OnEveryFrame() looks for its successor.
  _isTagMarkerHidden = static_cast<bool>(_tagMarker);
  if (_tagMarker) _tagMarker->Object().SetActive(false);
}

// Hides the tag's new marker after the scene has reloaded its tags, for example because the user walks on.
void TagEditingController::OnEveryFrame() {
  if (_isTagMarkerHidden && !_tagMarker) HideTagMarker();
}

void TagEditingController::InitializePlacement(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  _reliefVisibilityToken = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  InitializeCommonComponents(tag, cursorState);
  const Vector3 tagPosition = TagPreview().Position();
  // Starts with the tag's present distance: a tag 4 m from the camera is moved at 4 m until the
  // user swipes.
  PositionTranslationScreen->Initialize(&TagPreview(), glm::distance(MainCamera().Position(), tagPosition));
  const ISceneReferenceFrame& scene = SingletonOf<ISceneReferenceFrame>();
  // The ghost marks the old place while the preview moves. It exists only when a tag is moved.
  _ghostTag = Instantiate(&BuildTagSign, "GhostTag", &scene.GetSceneRootContainer());
  _ghostTag->SetPosition(tagPosition);
  _ghostTag->Get<MobileTagController>()->ChangeTagType(tag->Type);
  _ghostTag->GetInChildren<SpriteRenderer>()->Tint.A = GHOST_TAG_ALPHA;
  AddLineToSurface(*_ghostTag, scene.GetLandscape());
}

void TagEditingController::InitializeEditing(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  InitializeCommonComponents(tag, cursorState);
  if (!tag->Photo.empty()) {
    // The row shows that there is a photo while the file is still loading.
    Content->PhotoButtonPairController->SetIsMediaRecorded(true);
    StartRoutine(LoadStoredPhoto());
  }
  if (!tag->Recording.empty()) {
    Content->AudioButtonPairController->SetIsMediaRecorded(true);
    StartRoutine(LoadStoredRecording());
  }
  // Skips the placement, as the tag keeps its location.
  _fsm.TriggerEvent(Event::TagContentPrepared);
}

// The presence of the ghost tag is read once, during this call, and decides where Fallback leads:
// back to the placement for a move, otherwise to the form.
void TagEditingController::SetupFsmTransitions() {
  const bool isMovingTag = static_cast<bool>(_ghostTag);
  _fsm.AddTransition(State::PositionTranslation, Event::TagContentPrepared, State::ContentEditing);
  _fsm.AddTransition(State::PositionTranslation, Event::NextStepRequested, State::Submitting, [this](auto&) {
    // The callback reads _savedTag only when it runs. By then UpdateTag() has replaced it, so the
    // card shows the new location.
    RunSendingRoutine([this] { return SubmitLocation(); }, "SystemMessages/tag_editing_success_message",
                      [this] { Close(_savedTag); });
  });
  _fsm.AddTransition(State::ContentEditing, Event::SubmissionRequested, State::Submitting, [this](auto&) {
    RunSendingRoutine([this] { return SubmitContent(); }, "SystemMessages/tag_editing_success_message",
                      [this] { Close(nullptr); });
  });
  _fsm.AddTransition(State::Submitting, Event::Fallback,
                     isMovingTag ? State::PositionTranslation : State::ContentEditing);
}

// ---- files from the server ----

Routine TagEditingController::LoadStoredPhoto() {
  const auto downloadTask = AsTask(LoadPhoto(_photo.FileUrl));
  co_yield downloadTask.Run();
  // A failed download is only logged. The URL stays set, so the form still refers to the stored
  // photo.
  if (downloadTask.IsFaulted()) {
    _log->LogException(downloadTask.Exception());
    co_return;
  }
  if (_photo.FileUrl.empty() || _photo.HasScreenshot()) co_return;  // the user has removed or replaced the photo
  _photo.Screenshot = downloadTask.Result();
  Content->ShowPhoto(_photo.Screenshot);
}

Routine TagEditingController::LoadStoredRecording() {
  const auto downloadTask = AsTask(LoadRecording(VoiceRecorder->FileUrl));
  co_yield downloadTask.Run();
  if (downloadTask.IsFaulted()) {
    _log->LogException(downloadTask.Exception());
    co_return;
  }
  // The user may have removed or replaced the recording during the download. The loaded clip must
  // not overwrite that choice.
  if (VoiceRecorder->FileUrl.empty() || VoiceRecorder->RecordedAudioClip) co_return;
  VoiceRecorder->RecordedAudioClip = *downloadTask.Result();
  VoiceRecorder->ClipFileName = Format("LoadedSound{0}_n.wav", CurrentClock().FrameStartedAt());
  Content->ShowVoiceMessage(VoiceRecorder->RecordedAudioClip->DurationSeconds());
}

// ---- sending ----

Routine TagEditingController::SubmitContent() {
  const Routine upload = _sending.RunWithCancelButton(UploadMedia());
  co_yield upload;
  // The empty argument means that the tag keeps the location it has on the server.
  const Routine update = UpdateTag({});
  co_yield update;
}

// Nothing is uploaded, because the form still has its initial content. The merge therefore takes
// the content from the server, and only the location changes.
Routine TagEditingController::SubmitLocation() {
  const Routine update = UpdateTag(GetTagGeocoordinate(TagPreview().Position()));
  co_yield update;
}

// Sends the changed tag. Reloads it from the server first, because a colleague may have changed or deleted it.
Routine TagEditingController::UpdateTag(std::optional<GeoCoordinate> newLocation) {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const TagsApiClient client(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const auto reloadTask = AsTask(client.ReloadTag(company->Slug, company->TeamSlug, *_savedTag));
  co_yield reloadTask.Run();
  // Must be checked before Result(), which throws if the reload failed. CloseWithoutSending() uses
  // the flag to open no card for a deleted tag.
  _isTagDeleted = IsRecordDeleted(reloadTask.Exception());
  if (_isTagDeleted) SingletonOf<ISceneTags>().RemoveTagFromScene(_savedTag->Id);
  TagViewModel changedTag = reloadTask.Result();
  TagsApiClient::Tag tagToSend = MergeWithServerTag(changedTag);
  tagToSend.Location = newLocation.value_or(changedTag.GeoLocation.ToGeoCoordinate());
  const Task<> updateTask(client.UpdateTag(company->Slug, company->TeamSlug, changedTag.Id, tagToSend));
  co_yield updateTask.Run();
  // An update can fail for the app although the server has stored it, for example when the answer
  // is lost. The content sent is then remembered as a possible state of the server. This must
  // happen before Wait(), which passes the failure on.
  if (MayHaveStoredRecord(updateTask.Exception())) _possibleServerContents.push_back(CreateTagFromForm());
  updateTask.Wait();

  // From here on the update has succeeded, so the local copy takes over the values that were sent.
  changedTag.GeoLocation = {tagToSend.Location.Latitude, tagToSend.Location.Longitude, tagToSend.Location.Altitude};
  changedTag.CreatorDevice = tagToSend.DeviceId;
  changedTag.LastUpdatedAtUtc = CurrentClock().UtcNow();
  changedTag.Type = tagToSend.Type;
  changedTag.Comment = tagToSend.Comment;
  changedTag.Photo = tagToSend.PhotoUrl;
  changedTag.Recording = tagToSend.RecordingUrl;
  const PlacemarkLink placemarkLink(tagToSend.LinkedObject);
  changedTag.ObjectId = placemarkLink.ObjectId.value_or("");
  changedTag.ObjectType = placemarkLink.ObjectType ? std::to_string(static_cast<int>(*placemarkLink.ObjectType)) : "";
  changedTag.LayerId = placemarkLink.LayerId;
  changedTag.LayerName = placemarkLink.LayerName.value_or("");
  changedTag.DataSourceSlug = placemarkLink.DataSourceSlug.value_or("");
  changedTag.DataSourceId = placemarkLink.DataSourceId;
  // A new object is stored, so holders of the previous tag don't see it change.
  _savedTag = std::make_shared<TagViewModel>(std::move(changedTag));
  CreateTag(_savedTag);  // replaces the old marker
}

// Keeps a colleague's changes in fields that the user left alone. If the comment was "A" and still
// is, a newer "B" from the server is kept; if the user typed "C", "C" is sent. After an uncertain
// attempt with "C", the possible contents are "A" and "C". Going back to "A" then differs from one
// of them, so "A" is sent and not taken for unchanged.
TagsApiClient::Tag TagEditingController::MergeWithServerTag(const TagViewModel& serverTag) const {
  TagsApiClient::Tag tag = CreateTagFromForm();
  const auto useServerValueIfUnchanged = [&](auto field, const auto& serverValue) {
    const auto hasSameValue = [&](const TagsApiClient::Tag& possibleContent) {
      return possibleContent.*field == tag.*field;
    };
    if (std::ranges::all_of(_possibleServerContents, hasSameValue)) tag.*field = serverValue;
  };
  useServerValueIfUnchanged(&TagsApiClient::Tag::Type, serverTag.Type);
  useServerValueIfUnchanged(&TagsApiClient::Tag::LinkedObject, LinkedPlacemarkOf(serverTag));
  useServerValueIfUnchanged(&TagsApiClient::Tag::Comment, serverTag.Comment);
  useServerValueIfUnchanged(&TagsApiClient::Tag::PhotoUrl, serverTag.Photo);
  useServerValueIfUnchanged(&TagsApiClient::Tag::RecordingUrl, serverTag.Recording);
  return tag;
}

// ---- closing ----

void TagEditingController::CloseWithoutSending() {
  // The marker's model is preferred to _savedTag, because the scene may have reloaded the tag in
  // the meantime.
  Close(_isTagDeleted ? nullptr : _tagMarker ? _tagMarker->TagModel : _savedTag);
}

// Closes the screen, then shows the tag's card. Raises OnCloseRequested first, because it shows the panels of the
// scene, which would otherwise cover the card.
void TagEditingController::Close(const TagPtr& tagToShow) {
  // Called directly, so that the ghost is gone and the marker visible before the listeners run.
  OnDestroyed();
  OnCloseRequested.Invoke();
  if (tagToShow) SingletonOf<ISceneManager>().OnTagSelected.Invoke(tagToShow);
}

void TagEditingController::OnDestroyed() {
  // Cleared first, so that OnEveryFrame() does not hide the marker again. Close() calls this
  // method too, so its steps must tolerate being repeated.
  _isTagMarkerHidden = false;
  if (_tagMarker) _tagMarker->Object().SetActive(true);
  DestroyNow(_ghostTag);
  BaseTagCreationBehaviour::OnDestroyed();
}

void BuildTagEditing(SceneObject& root) {
  BuildTagScreen(root, root.Add<TagEditingController>(), Localise("Tags/place"));
}

}  // namespace plom
