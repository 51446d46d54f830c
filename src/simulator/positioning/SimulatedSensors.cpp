/*
 * Answers questions about position and heading at the moment they are asked; nothing here is
 * updated per frame. The location service derives its status from the time of Start(), the
 * permission and the sensor model, and gives a reading only while it is running. The compass
 * depends on that status too, so it needs a started location service as well as SetEnabled(true).
 * The location manager works without either and returns the newest measurement with its age.
 */
#include "SimulatedSensors.h"

#include <cmath>

#include "PhoneClock.h"
#include "SimulatedPositioning.h"
#include "Text.h"

namespace plom {

// The status is worked out anew on each call. If the permission is granted later, a failed service
// therefore recovers without another Start(). A service that was not started is Stopped, even
// without the permission.
LocationServiceStatus SimulatedLocationService::Status() const {
  if (!_firstFixAt) return LocationServiceStatus::Stopped;
  if (!_permissions->IsGranted("ACCESS_FINE_LOCATION") || _sensorModel.IsSensorOff())
    return LocationServiceStatus::Failed;
  return TrueClock().MonotonicSeconds() < *_firstFixAt ? LocationServiceStatus::Initializing
                                                       : LocationServiceStatus::Running;
}

// Ignores the desired accuracy and distance. Another call while the service is running starts the
// wait for the first fix again.
void SimulatedLocationService::Start(float, float) {
  constexpr double SECONDS_TO_FIRST_FIX = 2;
  _firstFixAt = TrueClock().MonotonicSeconds() + SECONDS_TO_FIRST_FIX;
}

LocationReading SimulatedLocationService::LastReading() const {
  const auto newestMeasurement =
      Status() == LocationServiceStatus::Running ? _sensorModel.NewestMeasurement() : std::nullopt;
  // An empty reading stands for both a service that is not running and a sensor without a
  // measurement yet.
  if (!newestMeasurement) return {};
  const auto accuracy = static_cast<float>(_sensorModel.NoiseMetres());
  return {newestMeasurement->Location.Latitude, newestMeasurement->Location.Longitude,
          static_cast<float>(newestMeasurement->Location.Altitude), accuracy, accuracy};
}

float SimulatedCompass::TrueHeading() const {
  constexpr std::uint64_t NOISE_SEED = 17;
  constexpr double FULL_TURN = 360;
  // 0 also means north, so a caller cannot tell from the value that no heading is available.
  if (!_isEnabled || _locationService->Status() != LocationServiceStatus::Running) return 0;
  const double heading = _walk->CurrentPose().HeadingDegrees + _errorDegrees +
                         _noiseDegrees * SmoothNoise(NOISE_SEED, _walk->ElapsedSeconds());
  // fmod() keeps the sign of its argument, so a full turn is added and the remainder taken again:
  // -2 becomes 358, and 725 becomes 5.
  return static_cast<float>(std::fmod(std::fmod(heading, FULL_TURN) + FULL_TURN, FULL_TURN));
}

std::optional<PlatformLocation> SimulatedLocationManager::GetLastKnownLocation(std::string_view provider) const {
  // Any provider other than "gps" has no location.
  const auto newestMeasurement = provider == "gps" ? _sensorModel.NewestMeasurement() : std::nullopt;
  if (!newestMeasurement) return {};
  const double noiseMetres = _sensorModel.NoiseMetres();
  // The vertical accuracy field stays 0. The vertical noise is given only as the text "vrms" in
  // the extras, 1.5 times "hrms".
  return PlatformLocation{.Latitude = newestMeasurement->Location.Latitude,
                          .Longitude = newestMeasurement->Location.Longitude,
                          .Altitude = newestMeasurement->Location.Altitude,
                          .Accuracy = static_cast<float>(noiseMetres),
                          .VerticalAccuracyMeters = 0,
                          .Extras = {{{"mockProvider", "Companion"},
                                      {"receiverModel", _receiverModelName},
                                      {"utcTime", FormatTime(newestMeasurement->Time, "HHmmss.fff")},
                                      {"hrms", NumberText(noiseMetres)},
                                      {"vrms", NumberText(noiseMetres * 1.5)},
                                      {"satellitesView", "17"},
                                      {"hdop", "0.7"},
                                      {"vdop", "1.1"},
                                      {"pdop", "1.3"},
                                      {"diffAge", "1"},
                                      {"diffStatus", "4"}}},
                          .AgeSeconds = SecondsBetween(newestMeasurement->Time, TrueClock().UtcNow())};
}

}  // namespace plom
