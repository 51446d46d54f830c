#include "DebugMenuController.h"

#include "ArSession.h"
#include "Canvas.h"
#include "ExecutionContext.h"
#include "Phone.h"
#include "SceneExtensions.h"
#include "Tiles.h"

namespace plom {
namespace {

constexpr std::string_view TRACE_LOG = "IsTraceLogEnabled";
constexpr std::array<float, 6> TIMINGS{0, 0.5f, 1, 3, 5, 10};  // seconds
constexpr std::array<float, 4> BEARING_LIMITS{0.5f, 1, 2, 5};  // degrees

template <std::size_t COUNT>
Choices CreateChoices(const std::array<const char*, COUNT>& names) {
  Choices choices;
  for (const char* name : names) choices.emplace_back(name, static_cast<int>(choices.size()));
  return choices;
}

bool IsTraceLogEnabled() {
  bool isEnabled = false;
  return ExecutionContext::Instance().TryGetProperty(TRACE_LOG, isEnabled) && isEnabled;
}

}  // namespace

// Describes the menu rows of one corrector. AddModes adds the rows that only this corrector has.
struct DebugMenuController::Corrector {
  const char* Name;
  bool DebugState::*IsEnabled;
  float DebugState::*Timing;
  bool DebugState::*HasThreshold;
  std::function<void(DebugMenuController&, std::vector<Ref<SceneObject>>&)> AddModes;
};

void DebugMenuController::Show() const { Object().Get<Canvas>()->SetEnabled(true); }
void DebugMenuController::Hide() const { Object().Get<Canvas>()->SetEnabled(false); }

void DebugMenuController::OnFirstFrame() {
  AddHeading("Tracking");
  const auto notTrackingReason = [] { return ToText(CurrentPhone().Ar->NotTrackingReason()); };
  _arSessionTroublesTracker = &AddText(*Content, "ArSession", notTrackingReason(), FormatOf(TextRole::Body));
  CurrentPhone().Ar->StateChanged.AddListener(
      this, [this, notTrackingReason](ArTrackingState) { _arSessionTroublesTracker->SetText(notTrackingReason()); });
  AddActions();
  AddTraceLog();
  AddBearingLimits();

  // Returns a function that adds a menu row. In the row, the user selects the value of one member of DebugState.
  const auto addModeRow = []<class T, std::size_t COUNT>(const char* name, T DebugState::*member,
                                                         const std::array<const char*, COUNT>& names) {
    return [=](DebugMenuController& menu, std::vector<Ref<SceneObject>>& rows) {
      auto& row = AddChoiceRow(*menu.Content, name, name, *menu.Dialog);
      row.Init(CreateChoices(names), static_cast<int>((*menu._correctorsDebugState).*member),
               static_cast<DialogType>(++menu._dialogCount));
      row.OnValueChangeEvent.AddListener(&menu, [&menu, member](int value) {
        (*menu._correctorsDebugState).*member = static_cast<T>(value);
        menu.CorrectorsDebugStateChanged.Invoke();
      });
      rows.emplace_back(&row.Object());
    };
  };
  constexpr std::array<const char*, 3> POSITION_MODES{"Stay", "Always", "Hybrid"};
  AddCorrector({"Position", &DebugState::IsPositionCorrectionEnabled, &DebugState::PositionCorrectionTimingSeconds,
                &DebugState::IsPositionCorrectionDistanceThresholdEnabled,
                addModeRow("Position mode", &DebugState::PositionCorrectionMode, POSITION_MODES)});
  AddCorrector({"Height", &DebugState::IsHeightCorrectionEnabled, &DebugState::HeightCorrectionTimingSeconds,
                &DebugState::IsHeightCorrectionDistanceThresholdEnabled,
                addModeRow("Height mode", &DebugState::HeightCorrectionMode, POSITION_MODES)});
  AddCorrector(
      {"Direction", &DebugState::IsDirectionCorrectionEnabled, &DebugState::DirectionCorrectionTimingSeconds,
       &DebugState::IsDirectionCorrectionDistanceThresholdEnabled,
       [addModeRow](DebugMenuController& menu, std::vector<Ref<SceneObject>>& rows) {
         menu.AddTiming("Direction timing after success", &DebugState::DirectionCorrectionSuccessTimingSeconds, rows);
         addModeRow("Direction mode", &DebugState::DirectionCorrectionMode, std::array{"Move", "Always"})(menu, rows);
         addModeRow("Direction severity", &DebugState::DirectionCorrectionSeverity, std::array{"Strict", "Not strict"})(
             menu, rows);
       }});
}

void DebugMenuController::AddHeading(const char* text) {
  AddText(*Content, "Heading", text, FormatOf(TextRole::Heading));
}

void DebugMenuController::AddActions() {
  SceneObject& tiles = AddTiles(*Content, "Actions");
  const auto addAction = [&](const char* name, std::string_view icon, const char* caption, const Event<>& request) {
    AddTile(tiles, name, icon, caption, Background::Sheet).Clicked.AddListener(this, [&request] { request.Invoke(); });
  };
  addAction("SignIn", ICON_FORWARD, "Sign in by device", SignInRequested);
  addAction("SignOut", ICON_BACK, "Sign out", SignOutRequested);
  addAction("DebugInfo", ICON_INFO, "Information panel", DebugInfoSwitchRequested);
  addAction("Console", ICON_MENU, "Log console", LogConsoleSwitchRequested);
  addAction("GnssData", ICON_PLACE, "GNSS data to log", GnssDataRequested);
  addAction("Planes", ICON_LAYERS, "AR planes", ShowPlanesRequested);
  addAction("Surface", ICON_MAP, "Terrain surface", HighlightSurfaceRequested);
  addAction("CalibrationInfo", ICON_TURN, "Calibration data", CalibrationInfoRequested);
  addAction("UserLocation", ICON_EDIT, "Location log rate", UserLocationRequested);
}

void DebugMenuController::AddTraceLog() {
  auto& toggle = AddToggleRow(*Content, "TraceLog", "Trace log");
  toggle.SetOnSilently(IsTraceLogEnabled());
  toggle.ValueChanged.AddListener(
      this, [](bool isOn) { ExecutionContext::Instance().SetProperty(std::string(TRACE_LOG), isOn); });
}

void DebugMenuController::AddBearingLimits() {
  AddHeading("Bearing accuracy limit");
  SceneObject& buttons = AddRectangle(*Content, "BearingLimits");
  auto& row = buttons.Add<ListLayout>();
  row.IsVertical = false;
  row.ExpandsWidth = true;
  row.Spacing = SCREEN_SPACING;
  _bearingLimits = &buttons;
  ShowBearingLimit(_bearingLimit);
}

void DebugMenuController::ShowBearingLimit(float currentLimit) {
  _bearingLimit = currentLimit;
  if (!_bearingLimits) return;  // the rows are created in the first frame
  DestroyChildren(*_bearingLimits);
  for (const float degrees : BEARING_LIMITS)
    AddAction(*_bearingLimits, Format("{0}", degrees), Format("{0}°", degrees),
              degrees == currentLimit ? ButtonRole::Main : ButtonRole::Other)
        .Clicked.AddListener(this, [this, degrees] { BearingAccuracyLimitDegreesRequested.Invoke(degrees); });
}

void DebugMenuController::AddCorrector(const Corrector& corrector) {
  const std::string name = corrector.Name;
  DebugState& state = *_correctorsDebugState;
  const auto addSwitch = [&](const std::string& caption, bool DebugState::*member) -> Toggle& {
    auto& toggle = AddToggleRow(*Content, caption, caption);
    toggle.SetOnSilently(state.*member);
    toggle.ValueChanged.AddListener(this, [this, member](bool isOn) {
      (*_correctorsDebugState).*member = isOn;
      CorrectorsDebugStateChanged.Invoke();
    });
    return toggle;
  };
  auto& toggle = addSwitch(name + " correction", corrector.IsEnabled);
  std::vector<Ref<SceneObject>> rows;  // enabled only while the corrector is on
  AddTiming(name + " timing", corrector.Timing, rows);
  rows.emplace_back(&addSwitch(name + " distance threshold", corrector.HasThreshold).Object());
  corrector.AddModes(*this, rows);
  const auto show = [rows](bool isOn) {
    for (const auto& row : rows) SetRowActive(*row, isOn);
  };
  toggle.ValueChanged.AddListener(this, show);
  show(toggle.IsOn());
}

void DebugMenuController::AddTiming(const std::string& name, float DebugState::*seconds,
                                    std::vector<Ref<SceneObject>>& rows) {
  Choices choices;
  for (const float timing : TIMINGS) choices.emplace_back(Format("{0} s", timing), static_cast<int>(choices.size()));
  auto& row = AddChoiceRow(*Content, name, name, *Dialog);
  const auto now = std::ranges::find(TIMINGS, (*_correctorsDebugState).*seconds);
  row.Init(std::move(choices), static_cast<int>(now - TIMINGS.begin()), static_cast<DialogType>(++_dialogCount));
  row.OnValueChangeEvent.AddListener(this, [this, seconds](int value) {
    (*_correctorsDebugState).*seconds = TIMINGS.at(static_cast<std::size_t>(value));
    CorrectorsDebugStateChanged.Invoke();
  });
  rows.emplace_back(&row.Object());
}

void BuildDebugMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Debug, SHEET_COLOUR);
  AddTitle(screen, "Support");
  auto& menu = root.Add<DebugMenuController>();
  menu.Content = &AddScrollingList(screen, "List");
  AddCloseButton(screen).Clicked.AddListener(&menu, [&menu] { menu.CloseRequested.Invoke(); });
  menu.Dialog = &AddChoiceDialog(root);
}

}  // namespace plom
