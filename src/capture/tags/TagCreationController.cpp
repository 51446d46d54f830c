/*
 * Lets the user place a new tag, enter its content and send it. Initialize() puts the preview in
 * front of the camera, and the transitions then lead from placement through the form to sending,
 * with a way back to the form. The location is fixed when placement ends, and SubmitTag() sends
 * this stored value.
 */
#include "TagCreationController.h"

#include "AppSettings.h"
#include "CaptureLocator.h"
#include "ExecutionContext.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "SceneExtensions.h"

namespace plom {

void TagCreationController::Initialize(const Ref<ICursorState>& cursorState) {
  constexpr float START_DISTANCE = 1;  // metres from the camera
  _reliefVisibilityToken = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  LinkScreen->Initialize(cursorState);
  TypeChanged(TagType::Comment);
  const SceneObject& camera = MainCamera();
  TagPreview().SetPosition(camera.Position() + camera.Forward() * START_DISTANCE);
  // The preview already stands at this distance, so the control starts with the same value.
  PositionTranslationScreen->Initialize(&TagPreview(), START_DISTANCE);
}

void TagCreationController::SetupFsmTransitions() {
  _fsm.AddTransition(State::PositionTranslation, Event::NextStepRequested, State::ContentEditing,
                     [this](auto&) { StoreTagLocation(TagPreview().Position()); });
  _fsm.AddTransition(State::ContentEditing, Event::SubmissionRequested, State::Submitting, [this](auto&) {
    RunSendingRoutine([this] { return SubmitTag(); }, "SystemMessages/tag_creation_success_message",
                      [this] { OnCloseRequested.Invoke(); });
  });
  _fsm.AddTransition(State::Submitting, Event::Fallback, State::ContentEditing);
}

// Stores the tag's location, and lets CaptureLocator correct it later: in the first seconds after the phone was
// unlocked, the scene may still be at the previous site.
void TagCreationController::StoreTagLocation(const Vector3& point) {
  _tagLocation = GetTagGeocoordinate(point);
  Object().GetOrAdd<CaptureLocator>().LocateCapturedPoint(point, [this](const LocationEstimate& estimate, double) {
    // Only latitude and longitude are corrected; the altitude from the placement stays. An
    // estimate without a source is ignored.
    if (estimate.Source != LocationSource::None)
      _tagLocation = {estimate.Position.Latitude, estimate.Position.Longitude, _tagLocation.Altitude};
  });
}

Routine TagCreationController::SubmitTag() {
  const Routine upload = _sending.RunWithCancelButton(UploadMedia());
  co_yield upload;
  // The form is read after the upload, because new files have no URL before it.
  TagsApiClient::Tag tag = CreateTagFromForm();
  tag.Location = _tagLocation;
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const TagsApiClient client(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const auto creationRequest = AsTask(client.CreateTag(company->Slug, company->TeamSlug, tag));
  co_yield creationRequest.Run();
  // The marker is made from the server's answer and not from the form.
  CreateTag(std::make_shared<TagViewModel>(creationRequest.Result()));
}

void BuildTagCreation(SceneObject& root) {
  BuildTagScreen(root, root.Add<TagCreationController>(), Localise("Tags/place"));
}

}  // namespace plom
