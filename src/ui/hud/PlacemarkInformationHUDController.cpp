/*
 * Measures the object under the cursor at the end of each frame and writes the result into one of
 * two panels. Init() or UpdateCursoreState() must choose the panel first; until then, nothing is
 * updated. The distance comes from the camera and the hit point, while the depth comes from a
 * placemark's record or from an indicator on the placemark or tag. Missing values travel as an
 * absent optional and then as an empty string, which makes the panel hide the row.
 */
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

// Adds a panel above the cursor or, if the offset is negative, below the cursor. The digits of the depth are large, so
// that users can read them at arm's length without reading glasses.
PlacemarkInfoController& AddInfoPanel(SceneObject& screen, const char* name, float offsetFromCursor) {
  constexpr float PANEL_WIDTH = 212, ROW_HEIGHT = 20;           // fits the longest label beside the longest value
  constexpr float DEPTH_TEXT_SIZE = 28, DEPTH_ROW_HEIGHT = 28;  // digits are 3.2 mm high
  const bool isAboveCursor = offsetFromCursor > 0;
  SceneObject& panel = AddRoundedPanel(screen, name, Background::Glass).Object();
  // The pivot is the edge next to the cursor, so a change in height moves only the far edge. With
  // an offset of 22 the bottom edge stays 22 units above the cursor; with -6 the top edge stays 6
  // units below it.
  RectOf(panel)
      .SetPivot({0.5f, isAboveCursor ? 0 : 1})
      .SetSizeDelta({PANEL_WIDTH, 0})
      .SetAnchoredPosition({0, offsetFromCursor});
  // The panel must not catch touches that are meant for what lies beneath it.
  panel.Get<ImageGraphic>()->IsHittable = false;
  auto& layout = panel.Add<ListLayout>();
  layout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING / 2, SCREEN_SPACING / 2};
  panel.Add<ContentFitter>();
  const auto addRow = [&](const char* rowName, float height) -> SceneObject& {
    SceneObject& row = AddRectangle(panel, rowName);
    RectOf(row).SetSizeDelta({0, height});
    row.SetActive(false);
    return row;
  };
  const auto addText = [](SceneObject& row, const char* name, TextFormat format) {
    // The label and the value both fill the whole row and share it only through their alignment. A
    // wrapped text would need a second line, for which the fixed row height has no room.
    format.Wrap = false;
    auto& text = AddText(row, name, "", format);
    RectOf(text.Object()).FillParent();
    return &text;
  };
  const TextFormat labelFormat = FormatOf(TextRole::Note, Background::Glass);
  const TextFormat distanceFormat = FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Right);
  TextFormat depthFormat = distanceFormat;
  depthFormat.Size = DEPTH_TEXT_SIZE;
  SceneObject& distanceRow = addRow("Distance", ROW_HEIGHT);
  SceneObject& depthRow = addRow("Depth", DEPTH_ROW_HEIGHT);
  auto& controller = panel.Add<PlacemarkInfoController>();
  controller.DistanceContainer = &distanceRow;
  controller.DepthContainer = &depthRow;
  controller.DistanceLabel = addText(distanceRow, "Label", labelFormat);
  controller.DistanceText = addText(distanceRow, "Value", distanceFormat);
  controller.DepthLabel = addText(depthRow, "Label", labelFormat);
  controller.DepthValue = addText(depthRow, "Value", depthFormat);
  panel.SetActive(false);
  return controller;
}

}  // namespace

// An empty string means that there is no value. With a distance of "5 m" and an empty depth, the
// panel stays visible with the distance row alone.
void PlacemarkInfoController::ShowInfo(const std::string& distance, const std::string& depth,
                                       const std::string& depthLabelText) {
  const auto showRow = [](SceneObject& row, TextGraphic& text, const std::string& value) {
    row.SetActive(!value.empty());
    text.SetText(value);
  };
  showRow(*DistanceContainer, *DistanceText, distance);
  showRow(*DepthContainer, *DepthValue, depth);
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

// The old panel is hidden before the change, because OnEndOfFrame() updates only the current one
// and the other would keep showing its last values. BubbleBottom selects the panel above the
// cursor; every other option, including None, selects the one below.
void PlacemarkInformationHUDController::UpdateCursoreState(CalloutState state) {
  if (_currentPlacemarkInfo) _currentPlacemarkInfo->Hide();
  _currentPlacemarkInfo = state == CalloutState::BubbleBottom ? PanelAboveCursor : PanelBelowCursor;
}

// The distance label never depends on the object, so it is written straight into both panels. The
// depth label depends on the sign of the depth, so both texts are stored and OnEndOfFrame() picks
// one. After a change of language, this must be called again.
void PlacemarkInformationHUDController::UpdateTranslateCursorInfo() {
  _depthPositiveValue = Localise("PlacemarkInformation/depth_positive_value");
  _depthNegativeValue = Localise("PlacemarkInformation/depth_negative_value");
  for (const auto& panel : {PanelAboveCursor, PanelBelowCursor})
    panel->DistanceLabel->SetText(Localise("PlacemarkInformation/distance"));
}

void PlacemarkInformationHUDController::Show() const { Object().Get<Canvas>()->SetEnabled(true); }
void PlacemarkInformationHUDController::Hide() const { Object().Get<Canvas>()->SetEnabled(false); }

void PlacemarkInformationHUDController::OnEndOfFrame() {
  // Show() and Hide() only switch the canvas, and this check also stops the measuring while it is
  // off.
  if (!_currentPlacemarkInfo || !Object().Get<Canvas>()->IsEnabled()) return;
  const Camera* camera = Camera::Main();
  if (!_cursorState || !_cursorState->IsGazingAtObject() || !camera) return _currentPlacemarkInfo->Hide();
  const Vector3 cameraToHitPoint = _cursorState->HitInfo().Point - camera->Object().Position();
  const std::optional<double> depth = GetDepth();
  const auto formatLength = [this](double metres) {
    return MetersToMeasurementUnitsInText(metres, _measurementSystem);
  };
  // Only x and z count, so this is the horizontal distance: from a camera at (0, 1.6, 0) to a
  // point at (3, 0, 4) it is 5 metres, whatever the difference in height. The sign of the depth is
  // shown by the label instead of the number: -1.5 becomes 1.5 with the negative label, and 0 gets
  // the positive one.
  _currentPlacemarkInfo->ShowInfo(formatLength(glm::length(Vector2(cameraToHitPoint.x, cameraToHitPoint.z))),
                                  depth ? formatLength(std::abs(*depth)) : "",
                                  !depth        ? ""
                                  : *depth >= 0 ? _depthPositiveValue
                                                : _depthNegativeValue);
}

// A placemark has priority over a tag, which is tried only if the placemark gives no depth.
// OnEndOfFrame() calls this only while the cursor is on an object, and the access to the hit
// object relies on that.
std::optional<double> PlacemarkInformationHUDController::GetDepth() const {
  if (_depthIndicatorsType == DepthIndicatorsType::None) return {};
  if (const auto depth = GetDataForPlacemark()) return depth;
  const auto* tagMarker = _cursorState->HitObject()->GetInParents<TagPreviewController>();
  const auto* depthIndicator = tagMarker ? tagMarker->Object().Get<IIndicatorController>() : nullptr;
  return depthIndicator ? depthIndicator->GetDepth() : std::nullopt;
}

std::optional<double> PlacemarkInformationHUDController::GetDataForPlacemark() const {
  const SceneObject& hitObject = *_cursorState->HitObject();
  const PlacemarkController* placemark = PlacemarkOf(&hitObject);
  // The hit object may lie beside the placemark instead of inside it, so the search is repeated
  // from their common parent.
  if (!placemark && hitObject.Parent()) placemark = hitObject.Parent()->GetInChildren<PlacemarkController>();
  if (!placemark || !placemark->PlacemarkViewModel) return {};
  // In this mode the record is the only source for a placemark. If its altitude is not marked as a
  // field value, the indicators below are not used as a substitute.
  if (_depthIndicatorsType == DepthIndicatorsType::DepthAttribute)
    return placemark->PlacemarkViewModel->IsAltitudeFieldValue ? ValidHeight(placemark->PlacemarkViewModel->Altitude)
                                                               : std::nullopt;
  // An indicator on the hit object itself goes before the one on the placemark.
  const auto* depthIndicator = hitObject.Get<IIndicatorController>();
  if (!depthIndicator) depthIndicator = placemark->Object().Get<IIndicatorController>();
  return depthIndicator ? depthIndicator->GetDepth() : std::nullopt;
}

void BuildPlacemarkInformationHUD(SceneObject& root) {
  // Canvas units. The distance below the cursor is small, because the bar with the scene's tools is close in landscape.
  constexpr float DISTANCE_ABOVE_CURSOR = 22, DISTANCE_BELOW_CURSOR = 6;
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneHud);
  auto& controller = root.Add<PlacemarkInformationHUDController>();
  controller.PanelAboveCursor = &AddInfoPanel(screen, "Above", DISTANCE_ABOVE_CURSOR);
  // The minus sign is what places this panel below the cursor.
  controller.PanelBelowCursor = &AddInfoPanel(screen, "Under", -DISTANCE_BELOW_CURSOR);
}

}  // namespace plom
