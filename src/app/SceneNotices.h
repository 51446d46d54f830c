// Warns the user about problems of the scene and the phone, as long as they last. Three problems hide all other
// warnings about the scene: tracking is lost, the scene has drifted, or the receiver that the scene follows was left
// behind. Otherwise the most serious warnings of all groups take turns, ten seconds each. The advice in a warning only
// names buttons that are visible.
#pragma once

#include "MainScenePart.h"
#include "PersistentWarning.h"

namespace plom {

class SceneNotices : public MainScenePart {
 public:
  void OnFirstFrame() override;

 private:
  enum class WarningGroup { ShownAlone, UncertainScene, Receiver, Ground, MissingRecords, HiddenLayers };
  struct Warning {
    const char* ProblemTextKey = nullptr;  // null if there is no problem
    const char* AdviceTextKey = nullptr;
    std::string Text() const;
  };
  struct WarningRule {
    WarningGroup Group;
    std::function<Warning()> Check;
    double DelaySeconds = 0;             // the problem must last this long before it is shown
    std::optional<double> ProblemSince;  // monotonic seconds; empty if there is no problem
  };

  void CreateWarningRules();
  void Update();
  Warning ChooseWarning();
  bool HasSpaceForWarning() const;
  bool AreToolsVisible() const;
  bool NeedsLocationService() const;

  bool IsLocationServiceOff();
  bool MaySceneBeMisplaced() const;  // true if the scene has drifted, or if the position is uncertain
  bool CanLocateByGnss() const;
  bool CanAdjustScene() const;  // true if "Adjust" can correct the scene
  const char* TrackingProblemTextKey() const;
  bool IsReceiverInaccurate() const;
  bool IsPoleHeightWrong();

  std::vector<WarningRule> _warningRules;  // in each group, the most serious problem is first
  WarningGroup _shownWarningGroup = WarningGroup::UncertainScene;
  double _groupShownSince = 0;  // monotonic seconds
  PersistentWarning _sceneWarning, _locationServiceWarning;
  bool _isLocationServiceOff = false;
  bool _needsCalibration = false;              // the scene may be misplaced, and "Adjust" cannot correct it
  bool _couldLocateByGnss = false;             // at the last update: MaySceneBeMisplaced() && CanLocateByGnss()
  std::optional<float> _previousHeightOnPole;  // metres; the phone's height in the options at the last check
  double _heightOnPoleChangedAt = 0;           // monotonic seconds
  bool _isPoleHeightWrong = false;
  Ref<class PositionAccuracyManager> _accuracyManager;
  Ref<class ToastLayout> _toastLayout;
};

}  // namespace plom
