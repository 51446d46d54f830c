#include "FixedHeightController.h"

#include "SceneExtensions.h"

namespace plom {

std::optional<float> AbstractSceneHeightOffsetter::DistanceToTerrain() const {
  const Vector3 camera = MainCamera().Position();
  const auto ground = Scene().GetLandscape().FindSurfacePoint(camera);
  return ground ? std::optional(camera.y - ground->y) : std::nullopt;
}

void AbstractSceneHeightOffsetter::Keep(std::optional<float> distance) {
  _currentDelta = distance;
  _userHeight = UserHeight();
}

void AbstractSceneHeightOffsetter::FixedSceneHeight() {
  if (!_currentDelta) return Keep(DistanceToTerrain());
  Keep(*_currentDelta + UserHeight() - _userHeight);
  if (const float drift = Scene().GetVerticalDrift(*_currentDelta); drift != 0) Scene().LiftSceneRoot(drift);
}

void RelatedPoleOffsetter::Reset() {
  Scene().LiftSceneRoot(Scene().GetVerticalDrift(UserHeight()));
  Keep(_elevationPoleHeight);
}

void FixedHeightController::OnCreated() {
  auto& scene = SingletonOf<ISceneManager>();
  const auto& location = SingletonOf<IUserLocationManager>();
  _relatedUserHeightOffsetter = std::make_unique<RelatedUserHeightOffsetter>(scene, location);
  _relatedPoleOffsetter = std::make_unique<RelatedPoleOffsetter>(scene, location);
}

void FixedHeightController::SetFixedHeightState(FixedHeightState state) {
  if (_currentOffsetter) _currentOffsetter->Reset();
  switch (state) {
    case FixedHeightState::None: _currentOffsetter = nullptr; break;
    case FixedHeightState::RelatedPoleHeight: _currentOffsetter = _relatedPoleOffsetter.get(); break;
    case FixedHeightState::RelatedUserHeight: _currentOffsetter = _relatedUserHeightOffsetter.get(); break;
  }
  if (_currentOffsetter) _currentOffsetter->Reset();
}

void FixedHeightController::OnEveryFrame() {
  if (_currentOffsetter) _currentOffsetter->FixedSceneHeight();
}

}  // namespace plom
