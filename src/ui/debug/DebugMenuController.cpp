/*
 * Builds the support menu and ties its rows to one shared DebugState. BuildDebugMenu creates the
 * screen and sets Content and Dialog; OnFirstFrame then fills the list, because the rows need
 * both. A corrector row writes the new value into DebugState first and then invokes
 * CorrectorsDebugStateChanged, so listeners read the changed state through
 * GetCorrectorsDebugState. The action tiles and the bearing buttons only raise requests for others
 * to carry out, while the trace log setting is stored in ExecutionContext.
 */
#include "DebugMenuController.h"

#include "ArSession.h"
#include "Canvas.h"
#include "ExecutionContext.h"
#include "Phone.h"
#include "SceneExtensions.h"
#include "Tiles.h"

namespace plom {
namespace {

constexpr std::string_view TRACE_LOG_PROPERTY = "IsTraceLogEnabled";
// A timing row passes on the index in this array, not the time: index 4 stands for 5 s. The times
// in DebugState must be among these values, because AddTimingRow looks up the current one by exact
// comparison.
constexpr std::array<float, 6> TIMING_CHOICES{0, 0.5f, 1, 3, 5, 10};  // seconds between two corrections
constexpr std::array<float, 4> BEARING_LIMIT_CHOICES{0.5f, 1, 2, 5};  // degrees

template <std::size_t COUNT>
Choices CreateChoices(const std::array<const char*, COUNT>& names) {
  // The size is read before the new element is added, so each name gets its own position as value:
  // "Stay" 0, "Always" 1, "Hybrid" 2.
  Choices choices;
  for (const char* name : names) choices.emplace_back(name, static_cast<int>(choices.size()));
  return choices;
}

// If TryGetProperty returns false, the trace log counts as off.
bool IsTraceLogEnabled() {
  bool isTraceLogEnabled = false;
  return ExecutionContext::Instance().TryGetProperty(TRACE_LOG_PROPERTY, isTraceLogEnabled) && isTraceLogEnabled;
}

}  // namespace

// The menu rows of one corrector: the members of DebugState that these rows change, and AddOtherRows, which adds the
// rows that only this corrector has.
struct DebugMenuController::CorrectorSettings {
  // Start of the row names: "Position" gives "Position correction", "Position timing" and
  // "Position distance threshold".
  const char* Name;
  bool DebugState::*IsEnabled;
  float DebugState::*Timing;
  bool DebugState::*HasDistanceThreshold;
  // Runs after the shared rows are added. A row that it appends to the vector is enabled and
  // disabled together with the corrector.
  std::function<void(DebugMenuController&, std::vector<Ref<SceneObject>>&)> AddOtherRows;
};

void DebugMenuController::Show() const { Object().Get<Canvas>()->SetEnabled(true); }
void DebugMenuController::Hide() const { Object().Get<Canvas>()->SetEnabled(false); }

void DebugMenuController::OnFirstFrame() {
  AddHeading("Tracking");
  // Used twice: now for the first text, and by the listener below, which holds its own copy.
  const auto notTrackingReason = [] { return ToText(CurrentPhone().Ar->NotTrackingReason()); };
  _arSessionTroublesTracker = &AddText(*Content, "ArSession", notTrackingReason(), FormatOf(TextRole::Body));
  // The event carries the new state but not the reason, so the listener ignores its argument and
  // asks the session again.
  CurrentPhone().Ar->StateChanged.AddListener(
      this, [this, notTrackingReason](ArTrackingState) { _arSessionTroublesTracker->SetText(notTrackingReason()); });
  AddActionTiles();
  AddTraceLogToggle();
  AddBearingLimitButtons();

  // Returns a function that adds a row to the menu. In this row, the user selects the value of one member of
  // DebugState.
  const auto createChoiceRowAdder = []<class T, std::size_t COUNT>(const char* name, T DebugState::*member,
                                                                   const std::array<const char*, COUNT>& names) {
    // The captures are copies, because the returned function is stored in CorrectorSettings and
    // runs later, inside AddCorrectorRows.
    return [=](DebugMenuController& menu, std::vector<Ref<SceneObject>>& dependentRows) {
      auto& row = AddChoiceRow(*menu.Content, name, name, *menu.Dialog);
      // The member's value doubles as the index of the selected name, so a current value of 2
      // selects the third name. The listener below casts the index back to the member's type.
      row.Init(CreateChoices(names), static_cast<int>((*menu._correctorsDebugState).*member),
               static_cast<DialogType>(++menu._dialogTypeCount));
      row.OnValueChangeEvent.AddListener(&menu, [&menu, member](int value) {
        (*menu._correctorsDebugState).*member = static_cast<T>(value);
        menu.CorrectorsDebugStateChanged.Invoke();
      });
      // Without this, the row would stay usable while its corrector is off.
      dependentRows.emplace_back(&row.Object());
    };
  };
  // The order is significant: the position of a name is the value written to the mode member, so
  // "Always" writes 1. Reordering the names would change what each choice sets.
  constexpr std::array<const char*, 3> CORRECTION_MODES{"Stay", "Always", "Hybrid"};
  AddCorrectorRows({"Position", &DebugState::IsPositionCorrectionEnabled, &DebugState::PositionCorrectionTimingSeconds,
                    &DebugState::IsPositionCorrectionDistanceThresholdEnabled,
                    createChoiceRowAdder("Position mode", &DebugState::PositionCorrectionMode, CORRECTION_MODES)});
  AddCorrectorRows({"Height", &DebugState::IsHeightCorrectionEnabled, &DebugState::HeightCorrectionTimingSeconds,
                    &DebugState::IsHeightCorrectionDistanceThresholdEnabled,
                    createChoiceRowAdder("Height mode", &DebugState::HeightCorrectionMode, CORRECTION_MODES)});
  // Direction has a second time and two choices of its own, so a lambda adds all three rows. Each
  // call of createChoiceRowAdder returns a function, which is called at once with the menu and the
  // shared vector.
  AddCorrectorRows({"Direction", &DebugState::IsDirectionCorrectionEnabled,
                    &DebugState::DirectionCorrectionTimingSeconds,
                    &DebugState::IsDirectionCorrectionDistanceThresholdEnabled,
                    [createChoiceRowAdder](DebugMenuController& menu, std::vector<Ref<SceneObject>>& dependentRows) {
                      menu.AddTimingRow("Direction timing after success",
                                        &DebugState::DirectionCorrectionSuccessTimingSeconds, dependentRows);
                      createChoiceRowAdder("Direction mode", &DebugState::DirectionCorrectionMode,
                                           std::array{"Move", "Always"})(menu, dependentRows);
                      createChoiceRowAdder("Direction severity", &DebugState::DirectionCorrectionSeverity,
                                           std::array{"Strict", "Not strict"})(menu, dependentRows);
                    }});
}

void DebugMenuController::AddHeading(const char* text) {
  AddText(*Content, "Heading", text, FormatOf(TextRole::Heading));
}

void DebugMenuController::AddActionTiles() {
  SceneObject& tiles = AddTileGrid(*Content, "Actions");
  // The listener keeps a reference to the event and uses it at every tap, so only events that live
  // as long as the menu may be passed. The ones below are its own members.
  const auto addActionTile = [&](const char* name, std::string_view icon, const char* caption, const Event<>& request) {
    AddTile(tiles, name, icon, caption, Background::Sheet).Clicked.AddListener(this, [&request] { request.Invoke(); });
  };
  addActionTile("SignIn", ICON_FORWARD, "Sign in by device", SignInRequested);
  addActionTile("SignOut", ICON_BACK, "Sign out", SignOutRequested);
  addActionTile("DebugInfo", ICON_INFO, "Information panel", DebugInfoSwitchRequested);
  addActionTile("Console", ICON_MENU, "Log console", LogConsoleSwitchRequested);
  addActionTile("GnssData", ICON_MAP_PIN, "GNSS data to log", GnssDataRequested);
  addActionTile("Planes", ICON_LAYERS, "AR planes", ShowPlanesRequested);
  addActionTile("Surface", ICON_MAP, "Terrain surface", HighlightSurfaceRequested);
  addActionTile("CalibrationInfo", ICON_TURN, "Calibration data", CalibrationInfoRequested);
  addActionTile("UserLocation", ICON_EDIT, "Location log rate", UserLocationRequested);
}

void DebugMenuController::AddTraceLogToggle() {
  auto& toggle = AddToggleRow(*Content, "TraceLog", "Trace log");
  // The initial state is set before the listener is added, so it isn't written back to
  // ExecutionContext.
  toggle.SetOnSilently(IsTraceLogEnabled());
  toggle.ValueChanged.AddListener(
      this, [](bool isOn) { ExecutionContext::Instance().SetProperty(std::string(TRACE_LOG_PROPERTY), isOn); });
}

void DebugMenuController::AddBearingLimitButtons() {
  AddHeading("Bearing accuracy limit");
  SceneObject& buttons = AddRectangle(*Content, "BearingLimits");
  auto& layout = buttons.Add<ListLayout>();
  layout.IsVertical = false;
  layout.ExpandsWidth = true;
  layout.Spacing = SCREEN_SPACING;
  // Must be set before MarkBearingLimit is called, which creates the buttons in this row and
  // returns early without it. The limit may already have been stored by a call before the first
  // frame; the initial 0 matches no choice, so no button is marked.
  _bearingLimitButtons = &buttons;
  MarkBearingLimit(_bearingLimitDegrees);
}

// Replaces all the buttons instead of recolouring them. A limit that isn't among the choices, such
// as 3, leaves every button unmarked.
void DebugMenuController::MarkBearingLimit(float currentLimit) {
  _bearingLimitDegrees = currentLimit;
  if (!_bearingLimitButtons) return;  // the buttons are created in the first frame
  // Otherwise each call would add four more buttons to the row.
  DestroyChildren(*_bearingLimitButtons);
  // A click only requests the new limit. The mark moves when MarkBearingLimit is called with that
  // limit.
  for (const float degrees : BEARING_LIMIT_CHOICES)
    AddActionButton(*_bearingLimitButtons, Format("{0}", degrees), Format("{0}°", degrees),
                    degrees == currentLimit ? ButtonRole::Main : ButtonRole::Other)
        .Clicked.AddListener(this, [this, degrees] { BearingAccuracyLimitDegreesRequested.Invoke(degrees); });
}

// Adds the corrector's main toggle and then the rows that depend on it. The same code serves every
// corrector, since the pointers to members select which fields of DebugState are read and written.
void DebugMenuController::AddCorrectorRows(const CorrectorSettings& corrector) {
  const std::string correctorName = corrector.Name;
  DebugState& correctorsState = *_correctorsDebugState;
  // The lambda itself runs only during this call and may capture by reference. The listener inside
  // outlives the call, so it copies the pointer to the member and reaches the state through the
  // menu.
  const auto addToggle = [&](const std::string& caption, bool DebugState::*member) -> Toggle& {
    auto& toggle = AddToggleRow(*Content, caption, caption);
    toggle.SetOnSilently(correctorsState.*member);
    toggle.ValueChanged.AddListener(this, [this, member](bool isOn) {
      (*_correctorsDebugState).*member = isOn;
      CorrectorsDebugStateChanged.Invoke();
    });
    return toggle;
  };
  // This toggle isn't put into dependentRows, so the user can switch the corrector on again.
  auto& correctionToggle = addToggle(correctorName + " correction", corrector.IsEnabled);
  std::vector<Ref<SceneObject>> dependentRows;  // enabled only while the corrector is on
  AddTimingRow(correctorName + " timing", corrector.Timing, dependentRows);
  dependentRows.emplace_back(
      &addToggle(correctorName + " distance threshold", corrector.HasDistanceThreshold).Object());
  corrector.AddOtherRows(*this, dependentRows);
  // Copies the vector, which is local to this call. It must therefore come after AddOtherRows, or
  // the copy would lack the corrector's own rows.
  const auto setDependentRowsActive = [dependentRows](bool isOn) {
    for (const auto& row : dependentRows) SetRowActive(*row, isOn);
  };
  correctionToggle.ValueChanged.AddListener(this, setDependentRowsActive);
  // The listener reacts only to later changes, so the initial state is applied here.
  setDependentRowsActive(correctionToggle.IsOn());
}

void DebugMenuController::AddTimingRow(const std::string& name, float DebugState::*timing,
                                       std::vector<Ref<SceneObject>>& dependentRows) {
  Choices choices;
  for (const float seconds : TIMING_CHOICES)
    choices.emplace_back(Format("{0} s", seconds), static_cast<int>(choices.size()));
  auto& row = AddChoiceRow(*Content, name, name, *Dialog);
  // Gives the index of the current time: 1 s is found at position 2, which selects "1 s".
  const auto currentChoice = std::ranges::find(TIMING_CHOICES, (*_correctorsDebugState).*timing);
  row.Init(std::move(choices), static_cast<int>(currentChoice - TIMING_CHOICES.begin()),
           static_cast<DialogType>(++_dialogTypeCount));
  row.OnValueChangeEvent.AddListener(this, [this, timing](int value) {
    (*_correctorsDebugState).*timing = TIMING_CHOICES.at(static_cast<std::size_t>(value));
    CorrectorsDebugStateChanged.Invoke();
  });
  dependentRows.emplace_back(&row.Object());
}

// Content and Dialog must be set before the menu's first frame, when OnFirstFrame uses them.
void BuildDebugMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Debug, SHEET_COLOUR);
  AddTitle(screen, "Support");
  auto& menu = root.Add<DebugMenuController>();
  menu.Content = &AddScrollingList(screen, "List");
  AddCloseButton(screen).Clicked.AddListener(&menu, [&menu] { menu.CloseRequested.Invoke(); });
  // All the choice rows share this one dialog, which is why each of them needs a DialogType of its
  // own.
  menu.Dialog = &AddChoiceDialog(root);
}

}  // namespace plom
