#include "RealityCaptures.h"

namespace plom {

RealityCaptureVideoCreateViewModel::RealityCaptureVideoCreateViewModel(
    std::string fileName, std::vector<RealityCaptureCoordinatesViewModel> coordinates, plom::GnssMode gnssMode,
    int videoWidthResolution, int videoHeightResolution)
    : FileName(std::move(fileName)),
      Coordinates(std::move(coordinates)),
      VideoWidthResolution(videoWidthResolution),
      VideoHeightResolution(videoHeightResolution) {
  if (FileName.empty()) throw std::invalid_argument("[VideoRecordViewModel]: Parameter fileName is null");
  GnssMode = gnssMode;
}

RealityCaptureVideoCreateViewModel::RealityCaptureVideoCreateViewModel(
    std::string fileName, std::string fileUrl, std::vector<RealityCaptureCoordinatesViewModel> coordinates,
    plom::GnssMode gnssMode, int videoWidthResolution, int videoHeightResolution)
    : RealityCaptureVideoCreateViewModel(std::move(fileName), std::move(coordinates), gnssMode, videoWidthResolution,
                                         videoHeightResolution) {
  if (fileUrl.empty()) throw std::invalid_argument("[VideoRecordViewModel]: Parameter fileUrl is null");
  FileUrl = std::move(fileUrl);
}

RealityCaptureModelCreateViewModel::RealityCaptureModelCreateViewModel(RealityCaptureCoordinatesViewModel coordinate,
                                                                       plom::GnssMode gnssMode,
                                                                       plom::AltitudeMode altitudeMode)
    : Coordinate(std::move(coordinate)), AltitudeMode(altitudeMode) {
  GnssMode = gnssMode;
}

RealityCapturePtr JsonConverter<RealityCapturePtr>::Read(const JsonValue& value) {
  if (value.IsNull()) return nullptr;
  if (value.Member("VideoWidthResolution"))
    return std::make_shared<RealityCaptureVideoCreateViewModel>(value.As<RealityCaptureVideoCreateViewModel>());
  if (value.Member("Coordinate"))
    return std::make_shared<RealityCaptureModelCreateViewModel>(value.As<RealityCaptureModelCreateViewModel>());
  throw JsonError("Object could not be deserialized as RealityCaptureBaseCreateViewModel");
}

void JsonConverter<RealityCapturePtr>::Write(JsonWriter& writer, const RealityCapturePtr& capture) {
  if (!capture) return writer.Null();
  if (const auto* video = dynamic_cast<const RealityCaptureVideoCreateViewModel*>(capture.get()))
    return WriteJson(writer, *video);
  WriteJson(writer, dynamic_cast<const RealityCaptureModelCreateViewModel&>(*capture));
}

}  // namespace plom
