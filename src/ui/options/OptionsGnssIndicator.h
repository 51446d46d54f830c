// Tells beside the source of positions whether there is one: a receiver, the phone itself, or nothing.
#pragma once

#include "IGnssManager.h"
#include "SceneObject.h"

namespace plom {

class OptionsGnssIndicator : public Component {
 public:
  enum class AccuracyIndicator { Normal, Error, PlomIndicator };
  static constexpr double UPDATE_RATE_SECONDS = 1;
  Ref<SceneObject> NormalIndicator, ErrorIndicator, PlomIndicator;

  bool IsGnssConnected() const { return _gnssManager->GetStatus() != GnssStatus::Disconnected; }
  void EnableAccuracyIndicator(AccuracyIndicator indicator);

  void OnFirstFrame() override;

 private:
  void UpdateAccuracyData();
  Ref<IGnssManager> _gnssManager;
};

// At the right of a choice row.
OptionsGnssIndicator& AddGnssIndicator(SceneObject& row);

}  // namespace plom
