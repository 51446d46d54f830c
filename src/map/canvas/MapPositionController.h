// Converts between coordinates on Earth and on the map's canvas. Local coordinates are web-Mercator metres to the east
// and north of the map's origin.
#pragma once

#include "GeoCoordinate.h"
#include "RectTransformer.h"
#include "Vector2d.h"

namespace plom {

class IMapPositionController {
 public:
  virtual ~IMapPositionController() = default;
  // The coordinates at the centre of the view.
  virtual GeoCoordinate GetCurrentGeoCoordinates() const = 0;
  virtual Vector2 GetCurrentLocalCoordinates() const = 0;
  virtual int GetCurrentZoomLvl() const = 0;  // the map's initial zoom level
  // Converts between the map's translation and the local coordinates at the centre of the view, in both directions.
  virtual Vector2 ConvertDisplacementToPosition(const Vector2& displacement) const = 0;
  virtual Vector2 GeoToLocalCoordinates(const GeoCoordinate& geoCoordinate) const = 0;  // callable from any thread
  virtual GeoCoordinate LocalToGeoCoordinate(const Vector2& position) const = 0;
};
using MapPositionPtr = std::shared_ptr<const IMapPositionController>;

class MapPositionController : public IMapPositionController {
 public:
  MapPositionController(const Vector2d& mercatorCenter, int zoomLvl, RectTransformer& rectTransform)
      : _mercatorCenter(mercatorCenter), _zoomLvl(zoomLvl), _rectTransformer(&rectTransform) {}

  // Convert between geographic coordinates and web-Mercator metres.
  static Vector2d GeoCoordinateToMercator(const GeoCoordinate& coordinate);
  static GeoCoordinate MercatorToGeoCoordinates(const Vector2d& metres);

  GeoCoordinate GetCurrentGeoCoordinates() const override { return LocalToGeoCoordinate(GetCurrentLocalCoordinates()); }
  Vector2 GetCurrentLocalCoordinates() const override;
  int GetCurrentZoomLvl() const override { return _zoomLvl; }
  Vector2 ConvertDisplacementToPosition(const Vector2& displacement) const override { return -displacement; }
  Vector2 GeoToLocalCoordinates(const GeoCoordinate& geoCoordinate) const override;
  GeoCoordinate LocalToGeoCoordinate(const Vector2& position) const override;

 private:
  const Vector2d _mercatorCenter;
  const int _zoomLvl;
  const Ref<RectTransformer> _rectTransformer;
};

// Moves the map so that the place is at the centre of the view.
void CentreMap(const IMapPositionController& map, const MapTransformer& transformer, const GeoCoordinate& place);

}  // namespace plom
