// The book-keeping of one placement: where the object will be, and how that became known.
#pragma once

#include "ApplicationOptions.h"
#include "IArPlaneDetector.h"
#include "INotificationManager.h"
#include "PlacemarkCreationDto.h"

namespace plom {

class TemplateMetaInfoProvider {
 public:
  TemplateMetaInfoProvider(GnssMode currentGnssMode, const std::optional<GnssData>& initialGnssData, double poleHeight,
                           const GeoCoordinate& initialLocation);

  // Whether the last fix could be used: valid, exact enough, and of a receiver.
  bool IsLastReadDataValid() const { return _isLastReadDataValid; }
  const PositionMetaInfo& MetaInfo() const { return _metaInfo; }
  const NewPosition& ActualLocation() const { return _actualLocation; }  // altitude 0 on the terrain
  GeoCoordinate ActualGeoLocation() const;

  void SetMetaInfo(const GnssData& gnssData);  // one that cannot be used only makes the last one forgotten
  void SetPoleHeight(double metres);           // of that fix, if it could be used
  // In the scene; y is 0 on the terrain.
  void WritePosition(const Vector3& position);
  void WritePositionManually(const Vector3& position);

 private:
  bool IsGnssDataValid(const GnssData& gnssData) const;
  void UpdateActualLocationAltitude();

  const GnssMode _gnssMode;
  bool _isLastReadDataValid = false;
  PositionMetaInfo _metaInfo;
  NewPosition _actualLocation;
};

// How high the antenna is held.
class PoleHeightDetector {
 public:
  PoleHeightDetector(Ref<IArPlaneDetector> arPlaneDetector, const ApplicationOptions& options);

  float GetPoleHeight() const;
  float GetHeightInPoint(const Vector3& point) const;  // above the ground

 private:
  const Ref<IArPlaneDetector> _arPlaneDetector;  // or none
  const std::optional<float> _heightOnPole;      // metres of the phone
  const float _antennaOffset;                    // metres from the phone up to the antenna
};

}  // namespace plom
