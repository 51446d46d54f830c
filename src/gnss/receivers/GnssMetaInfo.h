// The accuracy of a fix, and the receiver's records from which the fix was made.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Describe.h"

namespace plom {

// Undefined means that the source has not reported the value, also in the next two enumerations.
enum class GnssFixQuality {
  Invalid,
  GpsFix,
  DgpsFix,
  PpsFix,
  Rtk,
  FloatRtk,
  Estimated,
  ManualInput,
  Simulation,
  Undefined = 404
};
PLOM_DESCRIBE_ENUM(GnssFixQuality, Invalid, GpsFix, DgpsFix, PpsFix, Rtk, FloatRtk, Estimated, ManualInput, Simulation,
                   Undefined)

enum class GnssFixMode { NotAvailable = 1, Fix2D, Fix3D, Undefined = 404 };
PLOM_DESCRIBE_ENUM(GnssFixMode, NotAvailable, Fix2D, Fix3D, Undefined)

enum class GnssModeSelection { Auto, Manual, Undefined = 404 };
PLOM_DESCRIBE_ENUM(GnssModeSelection, Auto, Manual, Undefined)

using Duration = std::chrono::microseconds;

// The GGA record of a fix: time, position and quality. Sources without such a record fill only some members.
struct GnssGga {
  std::optional<Duration> FixTime;  // UTC time of day; empty if unknown
  double Latitude = 0;
  double Longitude = 0;
  GnssFixQuality Quality = GnssFixQuality::Undefined;
  int NumberOfSatellites = 0;
  double Hdop = 0;
  double Altitude = 0;  // metres above mean sea level
  std::string AltitudeUnits = "m";
  double HeightOfGeoid = 0;  // metres above the ellipsoid
  std::string HeightOfGeoidUnits = "m";
  std::optional<Duration> TimeSinceLastDgpsUpdate;
  int DgpsStationId = 0;
};

struct GnssGsa {
  GnssModeSelection GpsMode = GnssModeSelection::Undefined;
  GnssFixMode FixMode = GnssFixMode::Undefined;
  std::vector<int> SVs;  // numbers of the satellites that were used
  double Pdop = 0;
  double Hdop = 0;
  double Vdop = 0;
};

// The GST record of a fix: its possible errors in metres, and the orientation of the error ellipse in degrees.
struct GnssGst {
  std::optional<Duration> FixTime;
  double Rms = 0;
  double SemiMajorError = 0;
  double SemiMinorError = 0;
  double ErrorOrientation = 0;
  double SigmaLatitudeError = 0;
  double SigmaLongitudeError = 0;
  double SigmaHeightError = 0;
};

struct GnssVtg {
  double TrueTrackDegrees = 0;
  double MagneticTrackDegrees = 0;
  double GroundSpeedKnots = 0;
  double GroundSpeedKilometersPerHour = 0;
};

struct GnssMetaInfo {
  // Used in place of an accuracy that is not trusted, in metres.
  static constexpr float HORIZONTAL_ACCURACY_STUB = 0.03f;

  bool IsValid = false;  // the source considers the fix usable
  double HorizontalAccuracy = 0;
  std::optional<double> VerticalAccuracy;
  std::optional<double> Hrms;
  std::optional<double> Vrms;
  std::optional<double> ThreeDrms;
  GnssGga Gga;
  GnssGsa Gsa;
  GnssGst Gst;
  GnssVtg Vtg;
  std::string ProviderName;
  std::string RawData;  // the source's data as text
  bool IsEstimatedAccuracy = false;
  bool IsTrusted = true;  // false if the accuracies are unreliable

  // In metres: the reported accuracy if it is trusted, otherwise a fixed value.
  double HorizontalAccuracyOrStub() const { return IsTrusted ? HorizontalAccuracy : HORIZONTAL_ACCURACY_STUB; }
};

}  // namespace plom
