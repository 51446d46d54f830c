#include "SwipeUpScreen.h"

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "LogManager.h"
#include "Task.h"

namespace plom {
namespace {
constexpr float FLICK_DISTANCE = 3;  // centimetres
constexpr float FLICK_TIME = 0.1f;   // seconds
constexpr std::size_t MOST_ANIMATIONS = 2;
}  // namespace

AnimationScenario::AnimationScenario(std::vector<SwipeAnimationEntity> animations, std::string scenarioName,
                                     SwipeDirection initialState)
    : _animations(std::move(animations)), _scenarioName(std::move(scenarioName)), _initialState(initialState) {
  if (_animations.size() > MOST_ANIMATIONS) throw std::invalid_argument("Animations can`t be more then 2");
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

// Hiding ends the routine of a movement but not the movement, which goes on from there.
void SwipeUpScreen::OnEnabled() {
  if (!_underWay || _play.IsRunning()) return;
  StopInteraction();
  _play = RunCoroutine(AsTask(EndPlay(this)), *this);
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
  if (_underWay || _animationPlayer->IsPlaying() || !Interactable || !Object().IsActive()) return;
  _play = RunCoroutine(AsTask(Play(this)), *this);
}

Routine SwipeUpScreen::Play(Ref<SwipeUpScreen> screen) {
  const AnimationScenario* scenario = screen->_currentScenario;
  if (!scenario) {
    LogManager::GetLogger<SwipeUpScreen>()->LogError("No scenario selected");
    co_return;
  }
  screen->StopInteraction();
  const SwipeDirection direction = screen->_isSwiped ? SwipeDirection::Down : SwipeDirection::Up;
  screen->_underWay = direction;
  const auto& animations = scenario->Animations();
  const auto animation =
      std::find_if(animations.begin(), animations.end(), [&](const auto& a) { return a.SwipeDirection == direction; });
  screen->SwipeStarted.Invoke(direction);
  if (!screen || !screen->_underWay) co_return;  // a listener has closed or stopped it
  if (animation != animations.end()) screen->_animationPlayer->Play(animation->Clip.Name);
  co_yield EndPlay(screen);
}

Routine SwipeUpScreen::EndPlay(Ref<SwipeUpScreen> screen) {
  co_yield EndOfFrame{};
  while (screen->_animationPlayer->IsPlaying()) co_yield NextFrame{};
  const SwipeDirection direction = *std::exchange(screen->_underWay, std::nullopt);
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
  if (_underWay) EndMovement();  // it leads to a place of the former scenario
  _currentScenario = &scenario;
  MoveToPreset();
  _isSwiped = scenario.InitialState() == SwipeDirection::Up;
  SwipeStarted.Invoke(scenario.InitialState());
  SwipeEnded.Invoke(scenario.InitialState());
}

void SwipeUpScreen::EndMovement() {
  StopAllRoutines();
  _underWay.reset();
  _animationPlayer->Stop();
  ResumeInteraction();  // an interrupted play would leave the blocker on
}

void SwipeUpScreen::ForcedStop() {
  EndMovement();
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
