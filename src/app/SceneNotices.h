// What the user has to know of the scene in sight, and of his phone, told for as long as it holds. The dark, lost
// tracking and a scene that has left him are told alone, the gravest of them. Else what stands wrong takes turns with
// what a receiver, the terrain or the records lack, ten seconds each. Advice names only what there is to tap.
#pragma once

#include "MainScenePart.h"
#include "PersistentWarning.h"

namespace plom {

class SceneNotices : public MainScenePart {
 public:
  void OnFirstFrame() override;

 private:
  enum class Turn { Alone, StandsWrong, LacksReceiver, LacksGround, IsMissing, IsHidden };
  struct News {                  // terms
    const char* What = nullptr;  // none: there is nothing to tell
    const char* Advice = nullptr;
    std::string Text() const;
  };
  struct Notice {
    Turn Whose;
    std::function<News()> Tell;
    double Delay = 0;             // seconds for which it has to hold before it is told
    std::optional<double> Since;  // monotonic seconds
  };

  void DescribeNotices();
  void Update();
  News FindGravest();
  bool IsRoomForOne() const;
  bool HasTools() const;
  bool NeedsLocation() const;

  bool IsLocationOff();
  bool IsAstray() const;
  bool HasFix() const;  // that tells how far
  bool EndsByAdjusting() const;
  const char* WhyNotFollowed() const;
  bool IsReceiverPoor() const;
  bool IsPoleWrong();

  std::vector<Notice> _notices;  // the gravest of each turn first
  Turn _turn = Turn::StandsWrong;
  double _turnSince = 0;  // monotonic seconds
  PersistentWarning _ofScene, _ofPhone;
  bool _isLocationOff = false;
  bool _needsCalibration = false;  // since the scene went astray: it is too far off to be moved by hand
  bool _hasFix = false;
  std::optional<float> _judgedPole;  // metres of the phone above the ground, as the options have it
  double _poleSince = 0;             // monotonic seconds
  bool _isPoleWrong = false;
  Ref<class PositionAccuracyManager> _accuracy;
  Ref<class ToastLayout> _place;
};

}  // namespace plom
