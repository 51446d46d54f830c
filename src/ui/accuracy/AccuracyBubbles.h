// Panels that show how accurate the current position is, with fewer or more details. Visible panels are updated every
// second.
#pragma once

#include <array>

#include "ApplicationOptions.h"
#include "ILog.h"
#include "LocationDataProvider.h"
#include "Widgets.h"

namespace plom {

class IAccuracyIndicator {
 public:
  virtual ~IAccuracyIndicator() = default;
  virtual void ActivateWarningIndicator() = 0;
  virtual void ActivateErrorIndicator() = 0;
  virtual void ActivateNormalIndicator() = 0;
};

class AbstractAccuracyGnssIndicator : public Component, public IAccuracyIndicator {
 public:
  static constexpr double UPDATE_RATE_SECONDS = 1;
  static constexpr double MIN_ACCURACY_VALUE = 0.01;  // metres; smaller accuracies are shown as 0.01 m
  static constexpr double NORMAL_ACCURACY_METERS = 0.15;
  static constexpr double WARNING_ACCURACY_METERS = 1;

  enum class AccuracyIndicator {
    Normal,
    Warning,
    Error,
    LostConnection,
    Validation,
    InternalDeviceConnectedIndicator,
    IsTrusted  // despite its name: the reported accuracy is not reliable
  };

  AbstractAccuracyGnssIndicator();

  std::array<Ref<SceneObject>, 7> StatusIcons;  // one icon for each value of AccuracyIndicator
  Ref<TextGraphic> Accuracy;
  Ref<TextGraphic> DeviceName;             // may be null
  Ref<SceneObject> PositionDataContainer;  // may be null; hidden without a position
  Ref<SceneObject> LostConnectionMessage;  // shown instead of PositionDataContainer; may be null
  Ref<SceneObject> ChangeSourceButton;     // changes LocationProviderMode; may be null

  void Initialize(std::shared_ptr<const LocationDataProvider> provider);
  void SetLocationProviderMode(LocationProviderMode mode);
  void ChangeMeasurementSystem(MeasurementSystem system) { _measurementSystem = system; }
  // Returns which position the bubble shows. Always Internal if the application uses only an external receiver.
  LocationProviderMode GetLocationMode() const;
  bool IsGnssConnected() const { return _locationDataProvider->Gnss().GetStatus() != GnssStatus::Disconnected; }

  void ActivateWarningIndicator() override { ShowStatusIcon(AccuracyIndicator::Warning); }
  void ActivateErrorIndicator() override { ShowStatusIcon(AccuracyIndicator::Error); }
  void ActivateNormalIndicator() override { ShowStatusIcon(AccuracyIndicator::Normal); }

  void OnEnabled() override;
  void OnDisabled() override { _updateRoutine.Stop(); }

 protected:
  virtual void SetGnssInfo(const GnssDataDto& gnssData, MeasurementSystem system);

 private:
  static Routine Update(AbstractAccuracyGnssIndicator* bubble);  // shows new data every second
  void Show(const GnssDataDto& gnssData);
  void ShowDeviceName();
  AccuracyIndicator StatusIconFor(const GnssDataDto& gnssData) const;
  void ShowStatusIcon(AccuracyIndicator indicator);

  const LogPtr _log;
  std::shared_ptr<const LocationDataProvider> _locationDataProvider;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  LocationProviderMode _locationDataSource = LocationProviderMode::Internal;
  RoutineHandle _updateRoutine;
};

class SimpleAccuracyBubble : public AbstractAccuracyGnssIndicator {};
class SimpleAccuracyBubbleWithDeviceName : public AbstractAccuracyGnssIndicator {};

class DetailedAccuracyBubble : public AbstractAccuracyGnssIndicator {
 public:
  Ref<TextGraphic> Latitude, Longitude, Elevation;

 protected:
  void SetGnssInfo(const GnssDataDto& gnssData, MeasurementSystem system) override;
};

}  // namespace plom
