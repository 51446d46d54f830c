// An icon beside the positioning mode. It shows whether positions come from a receiver, from the phone, or are missing.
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

// Adds the indicator at the right of a row.
OptionsGnssIndicator& AddGnssIndicator(SceneObject& row);

}  // namespace plom
