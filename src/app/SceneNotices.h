// Warns the user about problems of the scene and the phone, as long as they last. If tracking is lost, the scene has
// drifted, or the receiver that it follows was left behind, only that warning is shown. Otherwise the most serious
// warnings of the other groups take turns, ten seconds each. The advice in a warning only names buttons that are
// visible.
#pragma once

#include "MainScenePart.h"
#include "PersistentWarning.h"

namespace plom {

class SceneNotices : public MainScenePart {
 public:
  void OnFirstFrame() override;

 private:
  enum class Group { ShownAlone, UncertainScene, Receiver, Ground, MissingRecords, HiddenLayers };
  struct Warning {                  // both members are keys of localised texts
    const char* Problem = nullptr;  // null if there is no problem
    const char* Advice = nullptr;
    std::string Text() const;
  };
  struct Notice {
    plom::SceneNotices::Group Group;
    std::function<Warning()> Check;
    double Delay = 0;             // seconds for which the problem must last before it is shown
    std::optional<double> Since;  // when the problem began, in monotonic seconds
  };

  void DescribeNotices();
  void Update();
  Warning ChooseWarning();
  bool HasSpaceForWarning() const;
  bool AreToolsVisible() const;
  bool NeedsLocation() const;

  bool IsLocationOff();
  bool MayBeInWrongPlace() const;  // true if the scene has drifted, or if the position is uncertain
  bool IsPositionMeasured() const;
  bool CanBeAdjusted() const;  // true if "Adjust" can correct the scene
  const char* FindTrackingProblem() const;
  bool IsReceiverInaccurate() const;
  bool IsPoleHeightWrong();

  std::vector<Notice> _notices;  // in each group, the most serious notice is first
  Group _shownGroup = Group::UncertainScene;
  double _groupShownSince = 0;  // monotonic seconds
  PersistentWarning _sceneWarning, _phoneWarning;
  bool _isLocationOff = false;
  bool _needsCalibration = false;      // the scene is too far away to be moved by hand
  bool _wasPositionMeasured = false;   // at the last update; false if the scene was in the right place
  std::optional<float> _heightOnPole;  // of the phone above the ground, by the options, in metres
  double _heightOnPoleSince = 0;       // monotonic seconds
  bool _isPoleHeightWrong = false;
  Ref<class PositionAccuracyManager> _accuracy;
  Ref<class ToastLayout> _toastLayout;
};

}  // namespace plom
