// What goes on record of a place, and how high an antenna is held.
#pragma once

#include "ApplicationOptions.h"
#include "IArPlaneDetector.h"
#include "PlacemarkCreationDto.h"
#include "SceneObject.h"

namespace plom {

class TemplateMetaInfoProvider {
 public:
  TemplateMetaInfoProvider() = default;
  // As it is on record, or as a receiver has measured it. Without a fix that can be used, that is none.
  TemplateMetaInfoProvider(const GeoCoordinate& location, const std::optional<GnssData>& fix, double poleHeight);

  bool IsAtFix() const { return _metaInfo.GnssCoordinateOrNull && !_metaInfo.ManualCorrection; }
  void Move() { _metaInfo.ManualCorrection = true; }
  // Once it has moved, its place in the scene counts, where y is 0 on the terrain.
  PointDto Record(const Vector3& position) const;

 private:
  NewPosition _location;  // altitude 0 on the terrain
  PositionMetaInfo _metaInfo;
};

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
