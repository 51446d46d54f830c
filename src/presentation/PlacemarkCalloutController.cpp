/*
 * Shows three lines of text above a placemark half a second after the cursor reaches it, and
 * removes them half a second after it leaves. The focus events only start a timer, whose action
 * replaces the callout. OnEveryFrame then fills in the distance and, on objects with a
 * VertexRenderer, moves the callout with the cursor. Init must come first, as it stores the cursor
 * and registers the listener.
 */
#include "PlacemarkCalloutController.h"

#include "BillboardText.h"
#include "Culture.h"
#include "ISceneReferenceFrame.h"
#include "IUserLocationManager.h"
#include "OnSurface.h"
#include "PlacemarkController.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr float CALLOUT_OFFSET = 0.3f;  // metres above the placemark's centre, or above the cursor
constexpr const char* FOCUS_TIMER = "Callout";

void AddTextLine(SceneObject& callout, const char* name, const std::string& text, float size,
                 float metresAboveCallout) {
  const auto textObject = SceneObject::Create(name, &callout);
  textObject->SetLocalPosition(UP * metresAboveCallout);
  auto& renderer = textObject->Add<BillboardText>(0, metresAboveCallout);
  renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Bottom, .Wrap = false});
  renderer.SetText(text);
}

}  // namespace

void PlacemarkCalloutController::Init(ICursorState& cursorState) {
  _cursor = &cursorState;
  _isCursorDependent = Object().Get<VertexRenderer>() != nullptr;
  AddFocusListener(Object(), *this);
}

void PlacemarkCalloutController::ShowOrHideCalloutAfterDelay(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.5;
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] {
    // Removes the old callout in either case, so that a repeated focus does not leave two.
    Destroy(std::exchange(_callout, nullptr));
    // The object may have been hidden during the delay; then no callout appears.
    if (isInFocus && Object().IsActive()) InitCallout();
  });
}

void PlacemarkCalloutController::InitCallout() {
  const PlacemarkBaseDataViewModel& placemark = *Object().Get<PlacemarkController>()->PlacemarkViewModel;
  _callout = SceneObject::Create("Callout", &SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer());
  _callout->SetPosition(GetObjectBounds(Object()).Centre() + UP * CALLOUT_OFFSET);
  AddTextLine(*_callout, "ExternalId", placemark.ValidateHeaderText(), 0.13f, 0.2f);
  AddTextLine(*_callout, "LayerName", placemark.ValidateLayerHeaderText(), 0.085f, 0.1f);
  // Stays empty until OnEveryFrame finds this line by its name and writes the distance.
  AddTextLine(*_callout, "DistanceText", "", 0.085f, 0);
}

void PlacemarkCalloutController::OnEveryFrame() {
  constexpr double FEET_PER_METRE = 3.28084;
  if (!_callout) return;
  if (_isCursorDependent) _callout->SetPosition(_cursor->GetFocusPoint() + UP * CALLOUT_OFFSET);
  // The camera is at the user's eyes, so the user's height is subtracted to measure from the feet.
  const Vector3 feetPosition = MainCamera().Position() - UP * SingletonOf<IUserLocationManager>().GetUserHeight();
  const double distanceMetres = glm::distance(feetPosition, DistanceTargetPosition());
  _callout->FindChild("DistanceText")
      ->Get<TextRenderer>()
      ->SetText(Format("Distance: {0}m / {1}ft", FormatNumberForUser(distanceMetres, "F"),
                       FormatNumberForUser(distanceMetres * FEET_PER_METRE, "F")));
}

Vector3 PlacemarkCalloutController::DistanceTargetPosition() const {
  const auto& terrain = SingletonOf<ISceneReferenceFrame>().GetLandscape();
  // Uses the point on the terrain, so that the depth of a buried pipe does not add to the
  // distance.
  return terrain.GetSurfacePoint(_isCursorDependent ? _cursor->GetFocusPoint() : Object().Position());
}

void PlacemarkCalloutController::OnDisabled() { Destroy(std::exchange(_callout, nullptr)); }

}  // namespace plom
