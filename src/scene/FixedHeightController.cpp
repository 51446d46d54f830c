#include "FixedHeightController.h"

#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneFrame.h"
#include "TrackingWatch.h"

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

// Who bends down takes the ground along. On a pole it always lies where it truly is.
void FixedHeightController::SetFixedHeightState(FixedHeightState state) {
  if (state != FixedHeightState::RelatedUserHeight)
    _depths = nullptr;
  else if (!_depths)
    _depths = SingletonOf<SceneFrame>().KeepDepths();
  switch (state) {
    case FixedHeightState::None: _currentOffsetter = nullptr; break;
    case FixedHeightState::RelatedPoleHeight: _currentOffsetter = _relatedPoleOffsetter.get(); break;
    case FixedHeightState::RelatedUserHeight: _currentOffsetter = _relatedUserHeightOffsetter.get(); break;
  }
  _isBeginning = true;
}

// While tracking is lost nobody knows how high the phone is.
void FixedHeightController::OnEveryFrame() {
  if (!_currentOffsetter || SingletonOf<TrackingWatch>().IsWorthWaitingFor()) return;
  if (std::exchange(_isBeginning, false)) _currentOffsetter->Reset();
  _currentOffsetter->FixedSceneHeight();
}

}  // namespace plom
