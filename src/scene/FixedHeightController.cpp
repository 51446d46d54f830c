#include "FixedHeightController.h"

#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneReferenceFrame.h"
#include "TrackingWatch.h"

namespace plom {

void AbstractSceneHeightOffsetter::FixedSceneHeight() {
  if (const float drift = Scene().ApplyMeasuredGround(Distance()); drift != 0) Scene().LiftSceneRoot(drift);
}

void RelatedUserHeightOffsetter::Reset() {
  User().SetUserHeight(Scene().HeightAboveTrueGround(MainCamera().Position()));
}

void RelatedPoleOffsetter::UpdateTrenchDepth(float phoneAboveGround) {
  constexpr float IN_TRENCH_FROM = 0.25f, IN_TRENCH_UNTIL = 0.15f;  // metres; a pole is lifted, or measured wrongly
  const float depth = _elevationPoleHeight - phoneAboveGround;
  _depth = depth > (_depth > 0 ? IN_TRENCH_UNTIL : IN_TRENCH_FROM) ? depth : 0;
}

void FixedHeightController::OnCreated() {
  auto& scene = SingletonOf<ISceneReferenceFrame>();
  auto& location = SingletonOf<IUserLocationManager>();
  _relatedUserHeightOffsetter = std::make_unique<RelatedUserHeightOffsetter>(scene, location);
  _relatedPoleOffsetter = std::make_unique<RelatedPoleOffsetter>(scene, location);
  SingletonOf<SceneReferenceFrame>().GnssHeightsLost.AddListener(this, &FixedHeightController::LowerAsBentDown);
  StartTimer("UpdateTrenchDepth", 1, 1, [this] {
    if (_currentOffsetter != _relatedPoleOffsetter.get() || !MeasureHeight) return;
    if (const auto height = MeasureHeight()) _relatedPoleOffsetter->UpdateTrenchDepth(*height);
  });
}

// Who bends down takes the ground along, and brings it back as he rises. What lies where the receiver has put it will
// come up with it, and so has to go down first. On a pole the ground always lies where it truly is.
void FixedHeightController::LowerAsBentDown() {
  if (_currentOffsetter != _relatedUserHeightOffsetter.get() || _isBeginning || !MeasureHeight) return;
  auto& scene = SingletonOf<ISceneReferenceFrame>();
  if (const auto height = MeasureHeight()) scene.LiftEllipsoidalRoot(-scene.GetVerticalDrift(*height));
}

void FixedHeightController::SetFixedHeightState(FixedHeightState state) {
  AbstractSceneHeightOffsetter* next = nullptr;
  switch (state) {
    case FixedHeightState::None: break;
    case FixedHeightState::RelatedPoleHeight: next = _relatedPoleOffsetter.get(); break;
    case FixedHeightState::RelatedUserHeight: next = _relatedUserHeightOffsetter.get(); break;
  }
  if (next != std::exchange(_currentOffsetter, next)) _isBeginning = true;
}

// While tracking is lost nobody knows how high the phone is.
void FixedHeightController::OnEveryFrame() {
  if (!_currentOffsetter || SingletonOf<TrackingWatch>().IsWorthWaitingFor()) return;
  if (std::exchange(_isBeginning, false)) _currentOffsetter->Reset();
  _currentOffsetter->FixedSceneHeight();
}

}  // namespace plom
