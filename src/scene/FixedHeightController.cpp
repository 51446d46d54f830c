#include "FixedHeightController.h"

#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneReferenceFrame.h"
#include "TrackingWatch.h"

namespace plom {

void AbstractSceneHeightOffsetter::FixedSceneHeight() {
  if (const float drift = Scene().ApplyMeasuredGround(GroundDistance()); drift != 0) Scene().LiftSceneRoot(drift);
}

void RelatedUserHeightOffsetter::Reset() {
  User().SetUserHeight(Scene().HeightAboveTrueGround(MainCamera().Position()));
}

void RelatedPoleOffsetter::UpdateTrenchDepth(float phoneAboveGround) {
  // Metres. A pole is in a trench if the depth exceeds the first limit: smaller depths may be measurement errors. After
  // that, the second limit is enough, so that the user may lift the pole a little.
  constexpr float MIN_DEPTH_TO_ENTER = 0.25f, MIN_DEPTH_TO_STAY = 0.15f;
  const float depth = _elevationPoleHeight - phoneAboveGround;
  _trenchDepth = depth > (_trenchDepth > 0 ? MIN_DEPTH_TO_STAY : MIN_DEPTH_TO_ENTER) ? depth : 0;
}

void FixedHeightController::OnCreated() {
  auto& scene = SingletonOf<ISceneReferenceFrame>();
  auto& location = SingletonOf<IUserLocationManager>();
  _relatedUserHeightOffsetter = std::make_unique<RelatedUserHeightOffsetter>(scene, location);
  _relatedPoleOffsetter = std::make_unique<RelatedPoleOffsetter>(scene, location);
  SingletonOf<SceneReferenceFrame>().GnssHeightsLost.AddListener(this, &FixedHeightController::LowerEllipsoidalRoot);
  StartTimer("UpdateTrenchDepth", 1, 1, [this] {
    if (_currentOffsetter != _relatedPoleOffsetter.get() || !MeasureHeight) return;
    if (const auto height = MeasureHeight()) _relatedPoleOffsetter->UpdateTrenchDepth(*height);
  });
}

// Called when the receiver's heights are no longer used: objects with an absolute height now move with the ground. If
// the user has bent down, the ground is too low, and will lift these objects when the user stands up. So they are
// lowered by the same distance first. With a pole, the ground is always at its true height.
void FixedHeightController::LowerEllipsoidalRoot() {
  if (_currentOffsetter != _relatedUserHeightOffsetter.get() || _needsOffsetterReset || !MeasureHeight) return;
  auto& scene = SingletonOf<ISceneReferenceFrame>();
  if (const auto height = MeasureHeight()) scene.LiftEllipsoidalRoot(-scene.GetVerticalDrift(*height));
}

void FixedHeightController::SetFixedHeightState(FixedHeightState state) {
  AbstractSceneHeightOffsetter* nextOffsetter = nullptr;
  switch (state) {
    case FixedHeightState::None: break;
    case FixedHeightState::RelatedPoleHeight: nextOffsetter = _relatedPoleOffsetter.get(); break;
    case FixedHeightState::RelatedUserHeight: nextOffsetter = _relatedUserHeightOffsetter.get(); break;
  }
  if (nextOffsetter != std::exchange(_currentOffsetter, nextOffsetter)) _needsOffsetterReset = true;
}

// Keeps the ground at its fixed distance below the camera. Waits while tracking is lost, as heights are unknown.
void FixedHeightController::OnEveryFrame() {
  if (!_currentOffsetter || SingletonOf<TrackingWatch>().IsWorthWaitingFor()) return;
  if (std::exchange(_needsOffsetterReset, false)) _currentOffsetter->Reset();
  _currentOffsetter->FixedSceneHeight();
}

}  // namespace plom
