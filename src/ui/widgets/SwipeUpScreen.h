// A screen that a flick slides up to its full size and down again, with one recorded movement for each way.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Animation.h"
#include "RectTransform.h"
#include "Swipes.h"

namespace plom {

// Where a scenario's screen stands before anything has moved.
struct PositionPreset {
  float Top = 0, Bottom = 0, Left = 0, Right = 0;  // from the parent's edges inwards
  Vector2 AnchorMin{0}, AnchorMax{1}, Pivot{0.5f};
  std::optional<Vector2> SizeDelta;
};

struct SwipeAnimationEntity {
  plom::SwipeDirection SwipeDirection = plom::SwipeDirection::Up;
  AnimationClip Clip;  // played under its name
};

class AnimationScenario {
 public:
  PositionPreset DefaultPositionPreset;

  // At most two animations, each with a clip that has a name.
  AnimationScenario(std::vector<SwipeAnimationEntity> animations, std::string scenarioName,
                    SwipeDirection initialState = SwipeDirection::Down);
  const std::vector<SwipeAnimationEntity>& Animations() const { return _animations; }
  SwipeDirection InitialState() const { return _initialState; }
  const std::string& ScenarioName() const { return _scenarioName; }

 private:
  std::vector<SwipeAnimationEntity> _animations;
  std::string _scenarioName;
  SwipeDirection _initialState;
};

class SwipeUpScreen : public Component {
 public:
  bool Interactable = true;
  Ref<RectTransform> SwipeableScreen;   // none: the object's own
  Ref<SceneObject> InteractionBlocker;  // covers the screen while it moves
  bool UsePositionPresets = true;
  std::vector<AnimationScenario> Scenarios;  // complete before the screen is created
  SwipeDirectionChanged SwipeStarted, SwipeEnded;

  void Swipe();  // to the other end, unless it moves or is hidden
  bool AlreadySwiped() const { return _isSwiped; }
  void SetScenario(std::size_t index);
  void SetScenario(std::string_view scenarioName);  // in any case of letters
  void ForcedStop();                                // down at once
  void StopInteraction();
  void ResumeInteraction();

  // Centimetres and seconds; without effect before the screen is created.
  void SetFlickDistance(float centimetres);
  void SetFlickTime(float seconds);

  void OnCreated() override;
  void OnEnabled() override;
  void OnFirstFrame() override;
  void OnDisabled() override { ResumeInteraction(); }

 private:
  void Flicked(const Vector2& pixels);
  void Choose(const AnimationScenario& scenario);
  void EndMovement();
  void MoveToPreset();
  static Routine Play(Ref<SwipeUpScreen> screen);
  static Routine EndPlay(Ref<SwipeUpScreen> screen);

  Ref<Animator> _animationPlayer;
  Ref<FlickGesture> _flickGesture;
  const AnimationScenario* _currentScenario = nullptr;
  bool _isSwiped = false;
  std::optional<SwipeDirection> _underWay;  // of the movement that has not ended yet
  RoutineHandle _play;
};

// A tap that slides a screen up, never down.
class SwipeOnClick : public Component {
 public:
  Ref<SwipeUpScreen> SwipeUpScreenComponent;
  void OnCreated() override;
};

}  // namespace plom
