#include "TagCreationController.h"

#include "AppSettings.h"
#include "CaptureLocator.h"
#include "ExecutionContext.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "SceneExtensions.h"

namespace plom {

void TagCreationController::Initialize(const Ref<ICursorState>& cursorState) {
  constexpr float DISTANCE = 1;  // metres
  _relief = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  Linker->Initialize(cursorState);
  TypeChanged(TagType::Comment);
  const SceneObject& camera = MainCamera();
  PreviewInstance().SetPosition(camera.Position() + camera.Forward() * DISTANCE);  // it is not carried at once
  PositionTranslationScreen->Initialize(&PreviewInstance(), DISTANCE);
}

void TagCreationController::SetupFsmTransitions() {
  _fsm.AddTransition(State::PositionTranslation, Event::NextStepRequested, State::ContentEditing,
                     [this](auto&) { KeepPlace(PreviewInstance().Position()); });
  _fsm.AddTransition(State::ContentEditing, Event::SubmissionRequested, State::Submitting, [this](auto&) {
    Submit([this] { return SubmitTag(); }, "SystemMessages/tag_creation_success_message",
           [this] { OnCloseRequested.Invoke(); });
  });
  _fsm.AddTransition(State::Submitting, Event::Fallback, State::ContentEditing);
}

// Right after the phone was unlocked the scene may still stand at the last site.
void TagCreationController::KeepPlace(const Vector3& point) {
  _place = GetTagGeocoordinate(point);
  Object().GetOrAdd<CaptureLocator>().LocatePoint(point, [this](const LocationEstimate& there, double) {
    if (there.Source != LocationSource::None) _place = {there.Place.Latitude, there.Place.Longitude, _place.Altitude};
  });
}

Routine TagCreationController::SubmitTag() {
  const Routine uploading = _sending.WithCancelButton(UploadMedia());
  co_yield uploading;
  TagsApiClient::Tag tag = CreateTagData();
  tag.Location = _place;
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const TagsApiClient tags(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const auto creating = AsTask(tags.CreateTag(company->Slug, company->TeamSlug, tag));
  co_yield creating.Run();
  CreateTag(std::make_shared<TagViewModel>(creating.Result()));
}

void BuildTagCreation(SceneObject& root) {
  BuildTagScreen(root, root.Add<TagCreationController>(), Localise("Tags/place"));
}

}  // namespace plom
