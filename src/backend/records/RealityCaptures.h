// Geo-referenced videos and 3D scans as they are registered, and as the phone's upload history keeps them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "ApplicationOptions.h"
#include "PlacemarkData.h"

namespace plom {

// Where the phone was and looked at one moment of the recording.
struct RealityCaptureCoordinatesViewModel {
  std::string Time;  // since the start: "00:00:01", "00:00:01.5000000", "1.02:03:04"
  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;            // metres above the ellipsoid
  double HorizontalAccuracy = 0;  // metres
  double VerticalAccuracy = 0;
  std::int32_t Yaw = 0;  // of the camera, whole degrees
  std::int32_t Pitch = 0;
  std::int32_t Roll = 0;
  double Azimuth = 0;      // of the user, degrees
  bool Validated = false;  // from an external receiver, and accurate enough
};
PLOM_DESCRIBE(RealityCaptureCoordinatesViewModel, Time, Latitude, Longitude, Altitude, HorizontalAccuracy,
              VerticalAccuracy, Yaw, Pitch, Roll, Azimuth, Validated)

struct RealityCaptureBaseCreateViewModel {
  virtual ~RealityCaptureBaseCreateViewModel() = default;
  std::string FileUrl;  // known once the file is uploaded
  plom::GnssMode GnssMode{};
};
PLOM_DESCRIBE(RealityCaptureBaseCreateViewModel, FileUrl, GnssMode)

struct RealityCaptureVideoCreateViewModel final : RealityCaptureBaseCreateViewModel {
  RealityCaptureVideoCreateViewModel() = default;
  // An empty name is an std::invalid_argument.
  RealityCaptureVideoCreateViewModel(std::string fileName, std::vector<RealityCaptureCoordinatesViewModel> coordinates,
                                     plom::GnssMode gnssMode, int videoWidthResolution, int videoHeightResolution);
  // The same of a file that is uploaded; it must have an address.
  RealityCaptureVideoCreateViewModel(std::string fileName, std::string fileUrl,
                                     std::vector<RealityCaptureCoordinatesViewModel> coordinates,
                                     plom::GnssMode gnssMode, int videoWidthResolution, int videoHeightResolution);

  std::string FileName;
  std::vector<RealityCaptureCoordinatesViewModel> Coordinates;  // in order of time
  std::int32_t VideoWidthResolution = 0;                        // pixels
  std::int32_t VideoHeightResolution = 0;
};
PLOM_DESCRIBE_DERIVED(RealityCaptureVideoCreateViewModel, RealityCaptureBaseCreateViewModel, FileName, Coordinates,
                      VideoWidthResolution, VideoHeightResolution)

struct RealityCaptureModelCreateViewModel final : RealityCaptureBaseCreateViewModel {
  RealityCaptureModelCreateViewModel() = default;
  RealityCaptureModelCreateViewModel(RealityCaptureCoordinatesViewModel coordinate, plom::GnssMode gnssMode,
                                     plom::AltitudeMode altitudeMode);

  RealityCaptureCoordinatesViewModel Coordinate;
  plom::AltitudeMode AltitudeMode{};
};
PLOM_DESCRIBE_DERIVED(RealityCaptureModelCreateViewModel, RealityCaptureBaseCreateViewModel, Coordinate, AltitudeMode)

using RealityCapturePtr = std::shared_ptr<RealityCaptureBaseCreateViewModel>;

// Tells the two kinds apart by a member that only one of them has.
template <>
struct JsonConverter<RealityCapturePtr> {
  static RealityCapturePtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const RealityCapturePtr& capture);
};

}  // namespace plom
