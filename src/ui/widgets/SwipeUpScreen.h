// A screen that opens to its full size after a flick up, and closes after a flick down. Each direction has its own
// animation.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Animation.h"
#include "RectTransform.h"
#include "Swipes.h"

namespace plom {

// The position of a screen before its first animation, and after ForcedStop().
struct PositionPreset {
  float Top = 0, Bottom = 0, Left = 0, Right = 0;  // distances from the parent's edges, inwards
  Vector2 AnchorMin{0}, AnchorMax{1}, Pivot{0.5f};
  std::optional<Vector2> SizeDelta;
};

struct SwipeAnimationEntity {
  plom::SwipeDirection SwipeDirection = plom::SwipeDirection::Up;
  AnimationClip Clip;  // must have a name, by which the Animator plays the clip
};

// The animations that open and close a screen, and the screen's position before the first animation. A screen has one
// scenario for each of its layouts, for example for portrait and landscape.
class AnimationScenario {
 public:
  PositionPreset DefaultPositionPreset;

  // Throws std::invalid_argument if there are more than two animations, or if a clip has no name.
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
  Ref<RectTransform> SwipeableScreen;   // the screen that moves; if null, this object
  Ref<SceneObject> InteractionBlocker;  // covers the screen while it moves
  bool UsePositionPresets = true;
  std::vector<AnimationScenario> Scenarios;  // must be complete before OnCreated
  SwipeDirectionChanged SwipeStarted, SwipeEnded;

  void Swipe();  // opens or closes the screen; has no effect while the screen moves, is hidden, or is not Interactable
  bool AlreadySwiped() const { return _isSwiped; }  // true if the screen is open
  void SetScenario(std::size_t index);
  void SetScenario(std::string_view scenarioName);  // ignores upper and lower case
  void ForcedStop();                                // closes the screen without an animation
  void StopInteraction();                           // shows the InteractionBlocker, which catches all touches
  void ResumeInteraction();                         // hides the InteractionBlocker

  // Set the minimum distance and the maximum duration of a flick. Calls before OnCreated have no effect.
  void SetMinFlickDistance(float centimetres);
  void SetMaxFlickTime(float seconds);

  void OnCreated() override;
  void OnEnabled() override;
  void OnFirstFrame() override;
  void OnDisabled() override { ResumeInteraction(); }

 private:
  void HandleFlick(const Vector2& pixels);
  void ApplyScenario(const AnimationScenario& scenario);
  void StopMovement();
  void MoveToPresetPosition();
  static Routine PlayAnimation(Ref<SwipeUpScreen> screen);
  static Routine WaitForAnimationEnd(Ref<SwipeUpScreen> screen);

  Ref<Animator> _animationPlayer;
  Ref<FlickGesture> _flickGesture;
  const AnimationScenario* _currentScenario = nullptr;
  bool _isSwiped = false;
  std::optional<SwipeDirection> _currentDirection;  // std::nullopt while the screen does not move
  RoutineHandle _movementRoutine;
};

// Opens a screen when the user taps this object. If the screen is open already, a tap has no effect.
class SwipeOnClick : public Component {
 public:
  Ref<SwipeUpScreen> ScreenToOpen;
  void OnCreated() override;
};

}  // namespace plom
