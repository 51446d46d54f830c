#include "FixedHeightController.h"

#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {

void AbstractSceneHeightOffsetter::FixedSceneHeight() {
  if (const float drift = Scene().MeasureGround(Distance()); drift != 0) Scene().LiftSceneRoot(drift);
}

void RelatedUserHeightOffsetter::Reset() {
  _aboveUserHeight = Scene().HeightAboveTrueGround(MainCamera().Position()) - UserHeight();
}

void FixedHeightController::OnCreated() {
  auto& scene = SingletonOf<ISceneFrame>();
  const auto& location = SingletonOf<IUserLocationManager>();
  _relatedUserHeightOffsetter = std::make_unique<RelatedUserHeightOffsetter>(scene, location);
  _relatedPoleOffsetter = std::make_unique<RelatedPoleOffsetter>(scene, location);
}

void FixedHeightController::SetFixedHeightState(FixedHeightState state) {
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
