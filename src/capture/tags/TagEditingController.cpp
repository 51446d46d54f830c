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

constexpr float GHOST_ALPHA = 0.4f;

ObjectType ObjectTypeOf(const std::string& text) {
  if (const auto number = ParseInteger(text)) return static_cast<ObjectType>(*number);
  for (const auto& [type, name] : EnumEntries<ObjectType>())
    if (EqualsIgnoreCase(name, text)) return type;
  return ObjectType::Unknown;
}

// What a tag is linked to: the placemark itself, or what the tag tells of one that is not loaded.
PlacemarkPtr LinkedPlacemarkOf(const TagViewModel& tag) {
  if (tag.ObjectId.empty() || !tag.DataSourceId) return nullptr;
  if (const auto loaded = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(*tag.DataSourceId, tag.ObjectId))
    return loaded->PlacemarkViewModel;
  const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  placemark->Id = tag.ObjectId;
  placemark->ObjectType = ObjectTypeOf(tag.ObjectType);
  placemark->FeatureLayerConfigurationId = tag.LayerId.value_or(Guid());
  placemark->LayerName = tag.LayerName;
  placemark->DataSourceSlug = tag.DataSourceSlug;
  placemark->DataSourceId = *tag.DataSourceId;
  return placemark;
}

}  // namespace

void TagEditingController::InitializeCommonComponents(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  Linker->Initialize(cursorState);
  _tag = tag;
  _photo.Address = tag->Photo;
  VoiceRecorder->Address = tag->Recording;
  ShowLink(LinkedPlacemarkOf(*tag));
  Content->TextNoteInputField->SetTextSilently(tag->Comment);
  for (const TagToggle& toggle : Toggles) toggle.Toggle->SetOnSilently(toggle.TagType == tag->Type);
  TypeChanged(tag->Type);
  _held = {CreateTagData()};
  HideTag();
  // It may have left the scene while its card was open.
  const GeoCoordinate place(tag->GeoLocation.Latitude, tag->GeoLocation.Longitude);
  PreviewInstance().SetPosition(_editableTag ? _editableTag->Object().Position()
                                             : SingletonOf<ISceneReferenceFrame>().PointOf(place));
}

void TagEditingController::HideTag() {
  _editableTag = SingletonOf<ISceneManager>().GetTagById(_tag->Id);
  _isTagHidden = static_cast<bool>(_editableTag);
  if (_editableTag) _editableTag->Object().SetActive(false);
}

// On the user's way to the tag's new place the scene loads its tags anew.
void TagEditingController::OnEveryFrame() {
  if (_isTagHidden && !_editableTag) HideTag();
}

void TagEditingController::InitializePlacement(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  _relief = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  InitializeCommonComponents(tag, cursorState);
  const Vector3 place = PreviewInstance().Position();
  PositionTranslationScreen->Initialize(&PreviewInstance(), glm::distance(MainCamera().Position(), place));
  const ISceneReferenceFrame& scene = SingletonOf<ISceneReferenceFrame>();
  _ghostTag = Instantiate(&BuildTagSign, "GhostTag", &scene.GetSceneRootContainer());
  _ghostTag->SetPosition(place);
  _ghostTag->Get<MobileTagController>()->ChangeTagType(tag->Type);
  _ghostTag->GetInChildren<SpriteRenderer>()->Tint.A = GHOST_ALPHA;
  AddLineToSurface(*_ghostTag, scene.GetLandscape());
}

void TagEditingController::InitializeEditing(const TagPtr& tag, const Ref<ICursorState>& cursorState) {
  InitializeCommonComponents(tag, cursorState);
  if (!tag->Photo.empty()) {
    Content->PhotoButtonPairController->SetIsMediaRecorded(true);
    StartRoutine(LoadStoredPhoto());
  }
  if (!tag->Recording.empty()) {
    Content->AudioButtonPairController->SetIsMediaRecorded(true);
    StartRoutine(LoadStoredRecording());
  }
  _fsm.TriggerEvent(Event::TagContentPrepared);
}

void TagEditingController::SetupFsmTransitions() {
  const bool isMoved = static_cast<bool>(_ghostTag);
  _fsm.AddTransition(State::PositionTranslation, Event::TagContentPrepared, State::ContentEditing);
  _fsm.AddTransition(State::PositionTranslation, Event::NextStepRequested, State::Submitting, [this](auto&) {
    Submit([this] { return SubmitPlace(); }, "SystemMessages/tag_editing_success_message", [this] { Close(_tag); });
  });
  _fsm.AddTransition(State::ContentEditing, Event::SubmissionRequested, State::Submitting, [this](auto&) {
    Submit([this] { return SubmitContent(); }, "SystemMessages/tag_editing_success_message",
           [this] { Close(nullptr); });
  });
  _fsm.AddTransition(State::Submitting, Event::Fallback, isMoved ? State::PositionTranslation : State::ContentEditing);
}

// ---- what is stored already ----

// It may have been removed or replaced meanwhile.
Routine TagEditingController::LoadStoredPhoto() {
  const auto loading = AsTask(LoadPhoto(_photo.Address));
  co_yield loading.Run();
  if (loading.IsFaulted()) {
    _log->LogException(loading.Exception());
    co_return;
  }
  if (_photo.Address.empty() || _photo.HasScreenshot()) co_return;
  _photo.Screenshot = loading.Result();
  Content->ShowPhoto(_photo.Screenshot);
}

Routine TagEditingController::LoadStoredRecording() {
  const auto loading = AsTask(LoadRecording(VoiceRecorder->Address));
  co_yield loading.Run();
  if (loading.IsFaulted()) {
    _log->LogException(loading.Exception());
    co_return;
  }
  if (VoiceRecorder->Address.empty() || VoiceRecorder->RecordedAudioClip) co_return;
  VoiceRecorder->RecordedAudioClip = *loading.Result();
  VoiceRecorder->ClipName = Format("LoadedSound{0}_n.wav", CurrentClock().FrameSeconds());
  Content->ShowRecord(VoiceRecorder->RecordedAudioClip->Seconds());
}

// ---- sending ----

Routine TagEditingController::SubmitContent() {
  const Routine uploading = _sending.WithCancelButton(UploadMedia());
  co_yield uploading;
  const Routine updating = UpdateTag({});
  co_yield updating;
}

Routine TagEditingController::SubmitPlace() {
  const Routine updating = UpdateTag(GetTagGeocoordinate(PreviewInstance().Position()));
  co_yield updating;
}

// A colleague may have changed the tag since it was opened here, or resolved it.
Routine TagEditingController::UpdateTag(std::optional<GeoCoordinate> newPlace) {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const TagsApiClient tags(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const auto reading = AsTask(tags.ReloadTag(company->Slug, company->TeamSlug, *_tag));
  co_yield reading.Run();
  _isGone = IsRecordDeleted(reading.Exception());
  if (_isGone) SingletonOf<ISceneTags>().RemoveTagFromScene(_tag->Id);
  TagViewModel changed = reading.Result();
  TagsApiClient::Tag tag = WithUntouchedOf(changed);
  tag.Location = newPlace.value_or(changed.GeoLocation.ToGeoCoordinate());
  const Task<> updating(tags.UpdateTag(company->Slug, company->TeamSlug, changed.Id, tag));
  co_yield updating.Run();
  if (MayBeStored(updating.Exception())) _held.push_back(CreateTagData());
  updating.Wait();

  changed.GeoLocation = {tag.Location.Latitude, tag.Location.Longitude, tag.Location.Altitude};
  changed.CreatorDevice = tag.DeviceId;
  changed.LastUpdatedAtUtc = CurrentClock().UtcNow();
  changed.Type = tag.Type;
  changed.Comment = tag.Comment;
  changed.Photo = tag.PhotoUrl;
  changed.Recording = tag.RecordingUrl;
  const PlacemarkLink link(tag.LinkedObject);
  changed.ObjectId = link.ObjectId.value_or("");
  changed.ObjectType = link.ObjectType ? std::to_string(static_cast<int>(*link.ObjectType)) : "";
  changed.LayerId = link.LayerId;
  changed.LayerName = link.LayerName.value_or("");
  changed.DataSourceSlug = link.DataSourceSlug.value_or("");
  changed.DataSourceId = link.DataSourceId;
  _tag = std::make_shared<TagViewModel>(std::move(changed));
  CreateTag(_tag);  // in the former one's place
}

TagsApiClient::Tag TagEditingController::WithUntouchedOf(const TagViewModel& recorded) const {
  TagsApiClient::Tag tag = CreateTagData();
  const auto keep = [&](auto part, const auto& onRecord) {
    const auto isAsNow = [&](const TagsApiClient::Tag& held) { return held.*part == tag.*part; };
    if (std::ranges::all_of(_held, isAsNow)) tag.*part = onRecord;
  };
  keep(&TagsApiClient::Tag::Type, recorded.Type);
  keep(&TagsApiClient::Tag::LinkedObject, LinkedPlacemarkOf(recorded));
  keep(&TagsApiClient::Tag::Comment, recorded.Comment);
  keep(&TagsApiClient::Tag::PhotoUrl, recorded.Photo);
  keep(&TagsApiClient::Tag::RecordingUrl, recorded.Recording);
  return tag;
}

// ---- the end ----

void TagEditingController::Discard() { Close(_isGone ? nullptr : _editableTag ? _editableTag->TagModel : _tag); }

// The notice of closing comes first: the panels of the scene that it brings back would cover the tag's preview.
void TagEditingController::Close(const TagPtr& offered) {
  OnDestroyed();
  OnCloseRequested.Invoke();
  if (offered) SingletonOf<ISceneManager>().OnTagSelected.Invoke(offered);
}

void TagEditingController::OnDestroyed() {
  _isTagHidden = false;
  if (_editableTag) _editableTag->Object().SetActive(true);
  DestroyNow(_ghostTag);
  BaseTagCreationBehaviour::OnDestroyed();
}

void BuildTagEditing(SceneObject& root) {
  BuildTagScreen(root, root.Add<TagEditingController>(), Localise("Tags/place"));
}

}  // namespace plom
