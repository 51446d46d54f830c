/*
 * Shows measured values and correction lamps on a panel for debugging. BuildDebugInfoPanel()
 * creates one named row for each value, and the Display methods pass their text to ShowText(),
 * which finds the row by its path and reveals it. The frame rate is the one value that the
 * controller measures itself, in OnEveryFrame(). The lamps are separate components that light up
 * briefly when they are activated.
 */
#include "DebugInfoPanelController.h"

#include "Canvas.h"
#include "Clock.h"
#include "Culture.h"
#include "LocalTime.h"
#include "Screens.h"
#include "Text.h"

namespace plom {
namespace {

// Paths to the text objects that show the values.
constexpr const char* CURRENT_GEO_POSITION_DATA = "Screen/Panel/CurrentGeoPostionRow/Data";
constexpr const char* SCENE_POSITION_DATA = "Screen/Panel/ScenePositionRow/Data";
constexpr const char* FPS_DATA = "Screen/Panel/FpsRow/Data";
constexpr const char* DISTANCE_DATA = "Screen/Panel/DriftDistanceRow/Data";
constexpr const char* ROTATION_DATA = "Screen/Panel/DriftRotationRow/Data";
constexpr const char* HEIGHT_DATA = "Screen/Panel/UserHeightPanel/Data";
constexpr const char* TRACKING_STATE_DATA = "Screen/Panel/TrackingState/Data";
constexpr const char* LAST_UNTRACKING_TIME_DATA = "Screen/Panel/UntrackedTime/Data";
constexpr Colour LAMP_OFF_COLOUR{1, 1, 1, 0.25f}, LAMP_ON_COLOUR{0.2f, 0.9f, 0.4f, 1};

}  // namespace

void DebugIndicatorController::ActivationIndicator() {
  constexpr double LIT_SECONDS = 1;
  // An activation while the lamp is lit is ignored and does not extend the time. With calls at 0 s
  // and 0.6 s, the lamp goes off at 1 s.
  if (IsTimerRunning("reset")) return;
  LampImage->SetTint(LAMP_ON_COLOUR);
  StartTimer("reset", LIT_SECONDS, [this] { LampImage->SetTint(LAMP_OFF_COLOUR); });
}

void DebugInfoPanelController::Show() {
  // Starts a new measurement, because no frames are counted while the panel is hidden. Otherwise
  // the hidden time would be included, and the first value would be far too low.
  _fpsMeasurementStart = CurrentClock().FrameStartedAt();
  _fpsFrameCount = 0;
  Object().Get<Canvas>()->SetEnabled(true);
}
void DebugInfoPanelController::Hide() { Object().Get<Canvas>()->SetEnabled(false); }
bool DebugInfoPanelController::IsShown() const { return Object().Get<Canvas>()->IsEnabled(); }

void DebugInfoPanelController::OnEveryFrame() {
  if (!IsShown()) return;
  ++_fpsFrameCount;
  // Averages over at least one second. If the 60th frame is the first to reach it, after 1.01 s,
  // the result is 60 / 1.01, shown as 59.4.
  const double measuredSeconds = CurrentClock().FrameStartedAt() - _fpsMeasurementStart;
  if (measuredSeconds < 1) return;
  DisplayFps(static_cast<float>(_fpsFrameCount / measuredSeconds));
  // Moves the start to the current frame and not by exactly one second, so the time beyond the
  // second is not counted twice.
  _fpsMeasurementStart += measuredSeconds;
  _fpsFrameCount = 0;
}

void DebugInfoPanelController::ShowText(std::string_view path, std::string text) const {
  // The path starts at the object of this controller. It must lead to an existing text object,
  // because the result is used directly.
  SceneObject& valueObject = *Object().FindByPath(path);
  valueObject.Get<TextGraphic>()->SetText(std::move(text));
  // The parent is the row, which stays hidden until its first value arrives. After that, nothing
  // hides it again.
  valueObject.Parent()->SetActive(true);
}

void DebugInfoPanelController::DisplayCurrentGeoPosition(const GnssDataViewModel& position) const {
  ShowText(CURRENT_GEO_POSITION_DATA, ToText(position));
}
void DebugInfoPanelController::DisplayScenePosition(const Vector3& position, float yawDegrees) const {
  const auto formatNumber = [](float value) { return FormatNumberForUser(value, 0, 2); };
  ShowText(SCENE_POSITION_DATA, "X:" + formatNumber(position.x) + " Y:" + formatNumber(position.y) +
                                    " Z:" + formatNumber(position.z) + " YRot:" + formatNumber(yawDegrees));
}
void DebugInfoPanelController::DisplayFps(float fps) const { ShowText(FPS_DATA, Format("{0:0.#}", fps)); }
void DebugInfoPanelController::DisplayDistance(float distance) const {
  ShowText(DISTANCE_DATA, Format("{0}", distance));
}
void DebugInfoPanelController::DisplayRotation(float x, float y, float z) const {
  ShowText(ROTATION_DATA,
           FormatNumberForUser(x, 0, 2) + " | " + FormatNumberForUser(y, 0, 2) + " | " + FormatNumberForUser(z, 0, 2));
}
void DebugInfoPanelController::DisplayHeightInfo(float userHeight, float cameraHeight, float verticalDrift) const {
  ShowText(HEIGHT_DATA,
           Format("User {0:0.##}  Camera {1:0.##}  Drift {2:0.##}", userHeight, cameraHeight, verticalDrift));
}
void DebugInfoPanelController::DisplayTrackingState(const std::string& trackingState, bool isTracking) const {
  ShowText(TRACKING_STATE_DATA, trackingState);
  // Each call without tracking overwrites the time. When tracking returns, the row therefore keeps
  // the time of the last such call.
  if (!isTracking)
    ShowText(LAST_UNTRACKING_TIME_DATA, FormatTime(ToLocalTime(CurrentClock().UtcNow()), "HH:mm:ss.ffffff"));
}

void BuildDebugInfoPanel(SceneObject& root) {
  constexpr float LABEL_WIDTH = 76, ROW_HEIGHT = 20, LAMP_SIZE = 18;
  SceneObject& screen = AddScreen(root, ScreenLayer::Debug);
  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Glass).Object();
  panel.Get<ImageGraphic>()->IsHittable = false;  // touches reach the widgets behind it
  // The panel hangs from the top edge, with its pivot at its own top, so it grows downwards. The
  // height of 0 is only a start value for the ContentFitter.
  RectOf(panel).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({-2 * SCREEN_SPACING, 0});
  // Leaves a strip with the height of a touch target free above the panel.
  RectOf(panel).SetAnchoredPosition({0, -TOUCH_TARGET_SIZE - SCREEN_SPACING});
  auto& layout = panel.Add<ListLayout>();
  layout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  panel.Add<ContentFitter>();
  TextFormat labelFormat = FormatOf(TextRole::Note, Background::Glass);
  labelFormat.Size = 13;
  const auto addRow = [&](const char* name, const char* label) -> SceneObject& {
    SceneObject& row = AddRectangle(panel, name);
    RectOf(row).SetSizeDelta({0, ROW_HEIGHT});
    RectOf(AddText(row, "Label", label, labelFormat).Object()).FillParent();
    return row;
  };
  // These names are parts of the paths at the top of the file. A row that is renamed here must be
  // renamed there too, or ShowText() will not find it.
  for (const auto& [name, label] : {std::pair("CurrentGeoPostionRow", "Position"),
                                    {"ScenePositionRow", "Scene"},
                                    {"FpsRow", "Frames/s"},
                                    {"DriftDistanceRow", "Drift"},
                                    {"DriftRotationRow", "Turned by"},
                                    {"UserHeightPanel", "Heights"},
                                    {"TrackingState", "Tracking"},
                                    {"UntrackedTime", "Lost at"}}) {
    TextFormat valueFormat = labelFormat;
    valueFormat.Tint = WHITE;
    SceneObject& row = addRow(name, label);
    // The value starts at LABEL_WIDTH, to the right of the label. The label itself fills the
    // complete row, so a text wider than 76 units would run into the value.
    RectOf(AddText(row, "Data", "", valueFormat).Object()).FillParent(LABEL_WIDTH, 0, 0, 0);
    row.SetActive(false);  // the row is hidden until it has data
  }
  // The position gets twice the height of the other rows, which leaves room for two lines of text.
  RectOf(*panel.FindChild("CurrentGeoPostionRow")).SetSizeDelta({0, 2 * ROW_HEIGHT});
  // The controller belongs on the root: its paths start with "Screen", below the root, and it
  // switches the Canvas of its own object.
  auto& controller = root.Add<DebugInfoPanelController>();
  // This row is not deactivated like the others, because its lamps are useful even before the
  // first correction.
  SceneObject& lampRow = addRow("Corrections", "Corrected");
  float x = LABEL_WIDTH;
  for (const auto& [name, indicator] : {std::pair("Position", &controller.UserPositionIndicator),
                                        {"Direction", &controller.UserRotationIndicator},
                                        {"Height (GNSS)", &controller.UserHeightFromGnssIndicator},
                                        {"Height (AR)", &controller.UserHeightFromArIndicator}}) {
    auto& lamp = AddImage(lampRow, name, LAMP_OFF_COLOUR);
    lamp.SetSprite(DiscSprite());
    lamp.IsHittable = false;
    RectOf(lamp.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(LAMP_SIZE), {x, 0});
    // The step is twice the size of a lamp, which leaves a gap as wide as a lamp. The lamps start
    // at 76, 112, 148 and 184.
    x += 2 * LAMP_SIZE;
    auto& lampController = lamp.Object().Add<DebugIndicatorController>();
    lampController.LampImage = &lamp;
    *indicator = &lampController;
  }
}

}  // namespace plom
