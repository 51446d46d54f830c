// The menu for support staff. They select what is logged and what is shown over the scene, and adjust the correctors.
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
  void ShowBearingLimit(float degrees);  // marks the current limit
  const std::shared_ptr<DebugState>& GetCorrectorsDebugState() const { return _correctorsDebugState; }

  void OnFirstFrame() override;

 private:
  struct Corrector;
  void AddHeading(const char* text);
  void AddActions();
  void AddTraceLog();
  void AddBearingLimits();
  void AddCorrector(const Corrector& corrector);
  void AddTiming(const std::string& name, float DebugState::*seconds, std::vector<Ref<SceneObject>>& rows);

  const std::shared_ptr<DebugState> _correctorsDebugState = std::make_shared<DebugState>();
  Ref<TextGraphic> _arSessionTroublesTracker;
  Ref<SceneObject> _bearingLimits;
  float _bearingLimit = 0;  // degrees
  int _dialogCount = 0;
};

void BuildDebugMenu(SceneObject& root);

}  // namespace plom
