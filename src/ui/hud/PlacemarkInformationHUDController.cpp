#include "PlacemarkInformationHUDController.h"

#include "Camera.h"
#include "IDepthIndicator.h"
#include "Localisation.h"
#include "MeasurementUnits.h"
#include "PlacemarkBubble.h"
#include "Screens.h"
#include "ShownHeights.h"
#include "TagPreviewController.h"

namespace plom {
namespace {

// Adds a panel above or below the cursor. The digits of the depth are large, so that users can read them at arm's
// length without reading glasses.
PlacemarkInfoController& AddInfoPanel(SceneObject& screen, const char* name, float heightFromCursor) {
  constexpr float WIDTH = 212, LINE_HEIGHT = 20;            // for the longest label and the longest value
  constexpr float DEPTH_SIZE = 28, DEPTH_LINE_HEIGHT = 28;  // digits are 3.2 mm high
  const bool isAbove = heightFromCursor > 0;
  SceneObject& panel = AddRoundedPanel(screen, name, Background::Glass).Object();
  RectOf(panel).SetPivot({0.5f, isAbove ? 0 : 1}).SetSizeDelta({WIDTH, 0}).SetAnchoredPosition({0, heightFromCursor});
  panel.Get<ImageGraphic>()->IsHittable = false;
  auto& list = panel.Add<ListLayout>();
  list.Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING / 2, SCREEN_SPACING / 2};
  panel.Add<ContentFitter>();
  const auto addLine = [&](const char* line, float height) -> SceneObject& {
    SceneObject& object = AddRectangle(panel, line);
    RectOf(object).SetSizeDelta({0, height});
    object.SetActive(false);
    return object;
  };
  const auto addText = [](SceneObject& line, const char* name, TextFormat format) {
    format.Wrap = false;
    auto& text = AddText(line, name, "", format);
    RectOf(text.Object()).Stretch();
    return &text;
  };
  const TextFormat labelFormat = FormatOf(TextRole::Note, Background::Glass);
  const TextFormat distanceFormat = FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Right);
  TextFormat depthFormat = distanceFormat;
  depthFormat.Size = DEPTH_SIZE;
  SceneObject& distance = addLine("Distance", LINE_HEIGHT);
  SceneObject& depth = addLine("Depth", DEPTH_LINE_HEIGHT);
  auto& info = panel.Add<PlacemarkInfoController>();
  info.DistanceContainer = &distance;
  info.DepthContainer = &depth;
  info.DistanceLabel = addText(distance, "Label", labelFormat);
  info.DistanceText = addText(distance, "Value", distanceFormat);
  info.DepthLabel = addText(depth, "Label", labelFormat);
  info.DepthValue = addText(depth, "Value", depthFormat);
  panel.SetActive(false);
  return info;
}

}  // namespace

void PlacemarkInfoController::ShowInfo(const std::string& distance, const std::string& depth,
                                       const std::string& depthLabelText) {
  const auto show = [](SceneObject& line, TextGraphic& text, const std::string& value) {
    line.SetActive(!value.empty());
    text.SetText(value);
  };
  show(*DistanceContainer, *DistanceText, distance);
  show(*DepthContainer, *DepthValue, depth);
  DepthLabel->SetText(depthLabelText);
  Object().SetActive(!distance.empty() || !depth.empty());
}

void PlacemarkInformationHUDController::Init(const Ref<ICursorState>& cursorState, MeasurementSystem measurementSystem,
                                             DepthIndicatorsType depthIndicatorsType, CalloutState state) {
  _cursorState = cursorState;
  _measurementSystem = measurementSystem;
  _depthIndicatorsType = depthIndicatorsType;
  UpdateCursoreState(state);
}

void PlacemarkInformationHUDController::UpdateCursoreState(CalloutState state) {
  if (_currentPlacemarkInfo) _currentPlacemarkInfo->Hide();
  _currentPlacemarkInfo = state == CalloutState::BubbleBottom ? InfoAbove : InfoUnder;
}

void PlacemarkInformationHUDController::UpdateTranslateCursorInfo() {
  _depthPositiveValue = Localise("PlacemarkInformation/depth_positive_value");
  _depthNegativeValue = Localise("PlacemarkInformation/depth_negative_value");
  for (const auto& info : {InfoAbove, InfoUnder})
    info->DistanceLabel->SetText(Localise("PlacemarkInformation/distance"));
}

void PlacemarkInformationHUDController::Show() const { Object().Get<Canvas>()->SetEnabled(true); }
void PlacemarkInformationHUDController::Hide() const { Object().Get<Canvas>()->SetEnabled(false); }

void PlacemarkInformationHUDController::OnEndOfFrame() {
  if (!_currentPlacemarkInfo || !Object().Get<Canvas>()->IsEnabled()) return;
  const Camera* camera = Camera::Main();
  if (!_cursorState || !_cursorState->IsGazingAtObject() || !camera) return _currentPlacemarkInfo->Hide();
  const Vector3 toHit = _cursorState->HitInfo().Point - camera->Object().Position();
  const std::optional<double> depth = GetDepth();
  const auto lengthText = [this](double metres) { return MetersToMeasurementUnitsInText(metres, _measurementSystem); };
  _currentPlacemarkInfo->ShowInfo(lengthText(glm::length(Vector2(toHit.x, toHit.z))),
                                  depth ? lengthText(std::abs(*depth)) : "",
                                  !depth        ? ""
                                  : *depth >= 0 ? _depthPositiveValue
                                                : _depthNegativeValue);
}

std::optional<double> PlacemarkInformationHUDController::GetDepth() const {
  if (_depthIndicatorsType == DepthIndicatorsType::None) return {};
  if (const auto depth = GetDataForPlacemark()) return depth;
  const auto* tag = _cursorState->HitObject()->GetInParents<TagPreviewController>();
  const auto* indicator = tag ? tag->Object().Get<IIndicatorController>() : nullptr;
  return indicator ? indicator->GetDepth() : std::nullopt;
}

std::optional<double> PlacemarkInformationHUDController::GetDataForPlacemark() const {
  const SceneObject& hit = *_cursorState->HitObject();
  const PlacemarkController* placemark = PlacemarkOf(&hit);
  if (!placemark && hit.Parent()) placemark = hit.Parent()->GetInChildren<PlacemarkController>();
  if (!placemark || !placemark->PlacemarkViewModel) return {};
  if (_depthIndicatorsType == DepthIndicatorsType::DepthAttribute)
    return placemark->PlacemarkViewModel->IsAltitudeFieldValue ? ValidHeight(placemark->PlacemarkViewModel->Altitude)
                                                               : std::nullopt;
  const auto* indicator = hit.Get<IIndicatorController>();
  if (!indicator) indicator = placemark->Object().Get<IIndicatorController>();
  return indicator ? indicator->GetDepth() : std::nullopt;
}

void BuildPlacemarkInformationHUD(SceneObject& root) {
  constexpr float ABOVE_CURSOR = 22, BELOW_CURSOR = 6;  // canvas units; in landscape, the bar is close to the cursor
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneHud);
  auto& controller = root.Add<PlacemarkInformationHUDController>();
  controller.InfoAbove = &AddInfoPanel(screen, "Above", ABOVE_CURSOR);
  controller.InfoUnder = &AddInfoPanel(screen, "Under", -BELOW_CURSOR);
}

}  // namespace plom
