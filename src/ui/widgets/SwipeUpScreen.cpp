/*
 * Opens and closes a screen by playing the clip of the current scenario for the wanted direction.
 * A flick or a call of Swipe() starts PlayAnimation(), which reports SwipeStarted, plays the clip
 * and hands over to WaitForAnimationEnd(), which updates the state and reports SwipeEnded.
 * _currentDirection marks a running movement, while _isSwiped holds the last finished state. If
 * there are several scenarios, SetScenario() must choose one before the first swipe.
 */
#include "SwipeUpScreen.h"

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "LogManager.h"
#include "Task.h"

namespace plom {
namespace {
constexpr float MIN_FLICK_DISTANCE = 3;  // centimetres
constexpr float MAX_FLICK_TIME = 0.1f;   // seconds
constexpr std::size_t MAX_ANIMATIONS = 2;
}  // namespace

AnimationScenario::AnimationScenario(std::vector<SwipeAnimationEntity> animations, std::string scenarioName,
                                     SwipeDirection initialState)
    : _animations(std::move(animations)), _scenarioName(std::move(scenarioName)), _initialState(initialState) {
  if (_animations.size() > MAX_ANIMATIONS) throw std::invalid_argument("Animations can`t be more then 2");
  for (const SwipeAnimationEntity& animation : _animations)
    if (animation.Clip.Name.empty()) throw std::invalid_argument("Animation clip can`t be null");
}

void SwipeUpScreen::OnCreated() {
  if (!SwipeableScreen) SwipeableScreen = &RectOf(Object());
  _animationPlayer = &Object().GetOrAdd<Animator>();
  // Adds the clips of all scenarios at once, so that a change of scenario needs no further setup
  // of the player.
  for (const AnimationScenario& scenario : Scenarios)
    for (const SwipeAnimationEntity& animation : scenario.Animations()) _animationPlayer->AddClip(animation.Clip);
  _flickGesture = &Object().GetOrAdd<FlickGesture>();
  _flickGesture->AllowedDirection = FlickGesture::Direction::Vertical;
  SetMinFlickDistance(MIN_FLICK_DISTANCE);
  SetMaxFlickTime(MAX_FLICK_TIME);
  _flickGesture->Flicked.AddListener(this, [this](const Vector2& pixels, double) { HandleFlick(pixels); });
}

// If the screen was hidden while it moved, starts WaitForAnimationEnd() again, because hiding the screen stops this
// routine. The animation was only paused.
void SwipeUpScreen::OnEnabled() {
  if (!_currentDirection || _movementRoutine.IsRunning()) return;
  // OnDisabled() has hidden the blocker, so it must be shown again for the rest of the movement.
  StopInteraction();
  _movementRoutine = RunCoroutine(AsTask(WaitForAnimationEnd(this)), *this);
}

void SwipeUpScreen::OnFirstFrame() {
  ResumeInteraction();
  // A single scenario needs no choice. With several, Swipe() only logs an error until one is set.
  if (Scenarios.size() == 1) SetScenario(std::size_t{0});
}

void SwipeUpScreen::SetMinFlickDistance(float centimetres) {
  // Converts to millimetres: 3 cm become 30.
  if (_flickGesture) _flickGesture->MinimumMoveMillimetres = 10 * centimetres;
}

void SwipeUpScreen::SetMaxFlickTime(float seconds) {
  if (_flickGesture) _flickGesture->MaximumSeconds = seconds;
}

void SwipeUpScreen::HandleFlick(const Vector2& pixels) {
  // Upward is positive. A closed screen reacts to y >= 0, an open one to y < 0. Flicks towards the
  // current state are ignored.
  if ((pixels.y < 0) == _isSwiped) Swipe();
}

void SwipeUpScreen::Swipe() {
  if (_currentDirection || _animationPlayer->IsPlaying() || !Interactable || !Object().IsActive()) return;
  _movementRoutine = RunCoroutine(AsTask(PlayAnimation(this)), *this);
}

Routine SwipeUpScreen::PlayAnimation(Ref<SwipeUpScreen> screen) {
  const AnimationScenario* scenario = screen->_currentScenario;
  if (!scenario) {
    LogManager::GetLogger<SwipeUpScreen>()->LogError("No scenario selected");
    co_return;
  }
  screen->StopInteraction();
  const SwipeDirection direction = screen->_isSwiped ? SwipeDirection::Down : SwipeDirection::Up;
  // Set before SwipeStarted, so that a listener that calls Swipe() does not start a second
  // movement.
  screen->_currentDirection = direction;
  const auto& animations = scenario->Animations();
  const auto animation =
      std::find_if(animations.begin(), animations.end(), [&](const auto& a) { return a.SwipeDirection == direction; });
  screen->SwipeStarted.Invoke(direction);
  if (!screen || !screen->_currentDirection) co_return;  // a listener has closed or stopped the screen
  // A scenario may have no animation for this direction. The screen then changes its state without
  // moving, and SwipeEnded still follows.
  if (animation != animations.end()) screen->_animationPlayer->Play(animation->Clip.Name);
  co_yield WaitForAnimationEnd(screen);
}

Routine SwipeUpScreen::WaitForAnimationEnd(Ref<SwipeUpScreen> screen) {
  co_yield EndOfFrame{};
  while (screen->_animationPlayer->IsPlaying()) co_yield NextFrame{};
  // There is a value here, because StopMovement() clears it only together with stopping this
  // routine. Clearing it before SwipeEnded lets a listener start the next swipe at once.
  const SwipeDirection direction = *std::exchange(screen->_currentDirection, std::nullopt);
  // Changed only now, so AlreadySwiped() returns the old state during the animation.
  screen->_isSwiped = direction == SwipeDirection::Up;
  screen->ResumeInteraction();
  screen->SwipeEnded.Invoke(direction);  // at the end, because a listener may move, stop or close the screen
}

void SwipeUpScreen::SetScenario(std::size_t index) {
  if (Scenarios.empty()) throw std::logic_error("Swipe up screen should have at least one scenario for correct work");
  // An index out of range throws std::out_of_range, whereas an unknown name is only logged and
  // keeps the current scenario.
  ApplyScenario(Scenarios.at(index));
}

void SwipeUpScreen::SetScenario(std::string_view scenarioName) {
  if (Scenarios.empty()) throw std::logic_error("Swipe up screen should have at least one scenario for correct work");
  const auto scenario = std::find_if(Scenarios.begin(), Scenarios.end(), [&](const AnimationScenario& s) {
    return EqualsIgnoreCase(s.ScenarioName(), scenarioName);
  });
  if (scenario != Scenarios.end()) return ApplyScenario(*scenario);
  LogManager::GetLogger<SwipeUpScreen>()->LogError("No one scenario with name " + std::string(scenarioName) +
                                                   " is not found");
}

void SwipeUpScreen::ApplyScenario(const AnimationScenario& scenario) {
  // Choosing the current scenario again neither moves the screen nor invokes the events.
  if (_currentScenario && EqualsIgnoreCase(_currentScenario->ScenarioName(), scenario.ScenarioName())) return;
  if (_currentDirection) StopMovement();  // otherwise, the old scenario's animation would continue
  // Points into Scenarios, so the vector must not be changed in a way that moves its elements.
  _currentScenario = &scenario;
  MoveToPresetPosition();
  _isSwiped = scenario.InitialState() == SwipeDirection::Up;
  // Nothing is animated, but listeners get the same pair of events as after a swipe. Unlike during
  // a swipe, AlreadySwiped() already returns the new state at SwipeStarted.
  SwipeStarted.Invoke(scenario.InitialState());
  SwipeEnded.Invoke(scenario.InitialState());
}

void SwipeUpScreen::StopMovement() {
  // Must come together with the reset below: a routine that kept running would find no direction
  // at its end.
  StopAllRoutines();
  _currentDirection.reset();
  _animationPlayer->Stop();
  ResumeInteraction();  // hides the blocker, because the stopped routine no longer does this
}

// The screen counts as closed afterwards, even if the scenario's initial state is Up. The events
// are invoked even if it was closed before.
void SwipeUpScreen::ForcedStop() {
  StopMovement();
  MoveToPresetPosition();
  _isSwiped = false;
  SwipeStarted.Invoke(SwipeDirection::Down);
  SwipeEnded.Invoke(SwipeDirection::Down);
}

void SwipeUpScreen::MoveToPresetPosition() {
  if (!UsePositionPresets || !_currentScenario) return;
  const PositionPreset& preset = _currentScenario->DefaultPositionPreset;
  RectTransform& screenRect = *SwipeableScreen;
  // The anchors come first, because the distances below refer to them.
  screenRect.SetAnchors(preset.AnchorMin, preset.AnchorMax).SetPivot(preset.Pivot);
  SetLeft(screenRect, preset.Left);
  SetRight(screenRect, preset.Right);
  SetTop(screenRect, preset.Top);
  SetBottom(screenRect, preset.Bottom);
  // Comes last, because a fixed size overrides the size that results from the four distances.
  if (preset.SizeDelta) screenRect.SetSizeDelta(*preset.SizeDelta);
  LayOutNow(screenRect.Object());
}

void SwipeUpScreen::StopInteraction() {
  if (InteractionBlocker) InteractionBlocker->SetActive(true);
}

void SwipeUpScreen::ResumeInteraction() {
  if (InteractionBlocker) InteractionBlocker->SetActive(false);
}

void SwipeOnClick::OnCreated() {
  Object().GetOrAdd<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) {
    // Swipe() would close an open screen, hence the check. ScreenToOpen is read at the tap, so it
    // may be set after OnCreated(), but must be set by then.
    if (!ScreenToOpen->AlreadySwiped()) ScreenToOpen->Swipe();
  });
}

}  // namespace plom
