#include "SwipeUpScreen.h"

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "LogManager.h"
#include "Task.h"

namespace plom {
namespace {
constexpr float FLICK_DISTANCE = 3;  // centimetres
constexpr float FLICK_TIME = 0.1f;   // seconds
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
  for (const AnimationScenario& scenario : Scenarios)
    for (const SwipeAnimationEntity& animation : scenario.Animations()) _animationPlayer->AddClip(animation.Clip);
  _flickGesture = &Object().GetOrAdd<FlickGesture>();
  _flickGesture->Allowed = FlickGesture::Direction::Vertical;
  SetFlickDistance(FLICK_DISTANCE);
  SetFlickTime(FLICK_TIME);
  _flickGesture->Flicked.AddListener(this, [this](const Vector2& pixels, double) { Flicked(pixels); });
}

// If the screen was hidden while it moved, its animation now continues. But the routine that waits for the end of the
// animation was stopped, so this function starts it again.
void SwipeUpScreen::OnEnabled() {
  if (!_currentDirection || _movementRoutine.IsRunning()) return;
  StopInteraction();
  _movementRoutine = RunCoroutine(AsTask(WaitForEnd(this)), *this);
}

void SwipeUpScreen::OnFirstFrame() {
  ResumeInteraction();
  if (Scenarios.size() == 1) SetScenario(std::size_t{0});
}

void SwipeUpScreen::SetFlickDistance(float centimetres) {
  if (_flickGesture) _flickGesture->MinimumMillimetres = 10 * centimetres;
}

void SwipeUpScreen::SetFlickTime(float seconds) {
  if (_flickGesture) _flickGesture->MaximumSeconds = seconds;
}

void SwipeUpScreen::Flicked(const Vector2& pixels) {
  if ((pixels.y < 0) == _isSwiped) Swipe();
}

void SwipeUpScreen::Swipe() {
  if (_currentDirection || _animationPlayer->IsPlaying() || !Interactable || !Object().IsActive()) return;
  _movementRoutine = RunCoroutine(AsTask(Play(this)), *this);
}

Routine SwipeUpScreen::Play(Ref<SwipeUpScreen> screen) {
  const AnimationScenario* scenario = screen->_currentScenario;
  if (!scenario) {
    LogManager::GetLogger<SwipeUpScreen>()->LogError("No scenario selected");
    co_return;
  }
  screen->StopInteraction();
  const SwipeDirection direction = screen->_isSwiped ? SwipeDirection::Down : SwipeDirection::Up;
  screen->_currentDirection = direction;
  const auto& animations = scenario->Animations();
  const auto animation =
      std::find_if(animations.begin(), animations.end(), [&](const auto& a) { return a.SwipeDirection == direction; });
  screen->SwipeStarted.Invoke(direction);
  if (!screen || !screen->_currentDirection) co_return;  // a listener has closed or stopped the screen
  if (animation != animations.end()) screen->_animationPlayer->Play(animation->Clip.Name);
  co_yield WaitForEnd(screen);
}

Routine SwipeUpScreen::WaitForEnd(Ref<SwipeUpScreen> screen) {
  co_yield EndOfFrame{};
  while (screen->_animationPlayer->IsPlaying()) co_yield NextFrame{};
  const SwipeDirection direction = *std::exchange(screen->_currentDirection, std::nullopt);
  screen->_isSwiped = direction == SwipeDirection::Up;
  screen->ResumeInteraction();
  screen->SwipeEnded.Invoke(direction);  // last: a listener may move, stop or close the screen
}

void SwipeUpScreen::SetScenario(std::size_t index) {
  if (Scenarios.empty()) throw std::logic_error("Swipe up screen should have at least one scenario for correct work");
  Choose(Scenarios.at(index));
}

void SwipeUpScreen::SetScenario(std::string_view scenarioName) {
  if (Scenarios.empty()) throw std::logic_error("Swipe up screen should have at least one scenario for correct work");
  const auto scenario = std::find_if(Scenarios.begin(), Scenarios.end(), [&](const AnimationScenario& s) {
    return EqualsIgnoreCase(s.ScenarioName(), scenarioName);
  });
  if (scenario != Scenarios.end()) return Choose(*scenario);
  LogManager::GetLogger<SwipeUpScreen>()->LogError("No one scenario with name " + std::string(scenarioName) +
                                                   " is not found");
}

void SwipeUpScreen::Choose(const AnimationScenario& scenario) {
  if (_currentScenario && EqualsIgnoreCase(_currentScenario->ScenarioName(), scenario.ScenarioName())) return;
  if (_currentDirection) StopMovement();  // an unfinished movement would continue with the old scenario's animation
  _currentScenario = &scenario;
  MoveToPreset();
  _isSwiped = scenario.InitialState() == SwipeDirection::Up;
  SwipeStarted.Invoke(scenario.InitialState());
  SwipeEnded.Invoke(scenario.InitialState());
}

void SwipeUpScreen::StopMovement() {
  StopAllRoutines();
  _currentDirection.reset();
  _animationPlayer->Stop();
  ResumeInteraction();  // the stopped routine would have removed the blocker
}

void SwipeUpScreen::ForcedStop() {
  StopMovement();
  MoveToPreset();
  _isSwiped = false;
  SwipeStarted.Invoke(SwipeDirection::Down);
  SwipeEnded.Invoke(SwipeDirection::Down);
}

void SwipeUpScreen::MoveToPreset() {
  if (!UsePositionPresets || !_currentScenario) return;
  const PositionPreset& preset = _currentScenario->DefaultPositionPreset;
  RectTransform& screen = *SwipeableScreen;
  screen.SetAnchors(preset.AnchorMin, preset.AnchorMax).SetPivot(preset.Pivot);
  SetLeft(screen, preset.Left);
  SetRight(screen, preset.Right);
  SetTop(screen, preset.Top);
  SetBottom(screen, preset.Bottom);
  if (preset.SizeDelta) screen.SetSizeDelta(*preset.SizeDelta);
  LayOutNow(screen.Object());
}

void SwipeUpScreen::StopInteraction() {
  if (InteractionBlocker) InteractionBlocker->SetActive(true);
}

void SwipeUpScreen::ResumeInteraction() {
  if (InteractionBlocker) InteractionBlocker->SetActive(false);
}

void SwipeOnClick::OnCreated() {
  Object().GetOrAdd<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) {
    if (!SwipeUpScreenComponent->AlreadySwiped()) SwipeUpScreenComponent->Swipe();
  });
}

}  // namespace plom
