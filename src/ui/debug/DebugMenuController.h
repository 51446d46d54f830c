// The menu for support staff: buttons that log data or show data over the scene, and the settings of the scene's
// correctors.
#pragma once

#include "DebugState.h"
#include "Rows.h"

namespace plom {

class DebugMenuController : public Component {
 public:
  Event<> SignInRequested, SignOutRequested, DebugInfoSwitchRequested, LogConsoleSwitchRequested, GnssDataRequested,
      ShowPlanesRequested, HighlightSurfaceRequested, CalibrationInfoRequested, UserLocationRequested, CloseRequested;
  Event<float /*degrees*/> BearingAccuracyLimitDegreesRequested;
  Event<> CorrectorsDebugStateChanged;

  Ref<SceneObject> Content;
  Ref<DialogWindowController> Dialog;

  // Show() and Hide() change only the visibility. The settings are kept until the application ends.
  void Show() const;
  void Hide() const;
  void MarkBearingLimit(float degrees);  // marks the button of the current limit
  const std::shared_ptr<DebugState>& GetCorrectorsDebugState() const { return _correctorsDebugState; }

  void OnFirstFrame() override;

 private:
  struct CorrectorSettings;
  void AddHeading(const char* text);
  void AddActionTiles();
  void AddTraceLogToggle();
  void AddBearingLimitButtons();
  void AddCorrectorRows(const CorrectorSettings& corrector);
  // Adds a row in which the user selects a time in seconds, and appends this row to dependentRows.
  void AddTimingRow(const std::string& name, float DebugState::*timing, std::vector<Ref<SceneObject>>& dependentRows);

  const std::shared_ptr<DebugState> _correctorsDebugState = std::make_shared<DebugState>();
  Ref<TextGraphic> _arSessionTroublesTracker;  // shows why AR tracking is lost
  Ref<SceneObject> _bearingLimitButtons;
  float _bearingLimitDegrees = 0;
  int _dialogTypeCount = 0;  // gives each choice row its own DialogType
};

void BuildDebugMenu(SceneObject& root);

}  // namespace plom
