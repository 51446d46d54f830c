// Every placemark that stands in the scene, as other rooms find, add and remove them.
#pragma once

#include "GeoCoordinate.h"
#include "PlacemarkRef.h"
#include "Texture.h"

namespace plom {

class IPlacemarksManager {
 public:
  using PlacemarkRefs = std::vector<PlacemarkRefPtr>;

  virtual ~IPlacemarksManager() = default;
  // A record of this layer was added, changed or deleted here: what was fetched of it is out of date.
  Event<const Guid&> LayerChanged;

  // Takes the place of all parts of the same record. None when it cannot be built.
  virtual PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation) = 0;
  virtual void DeletePlacemark(const PlacemarkRef& placemark) = 0;  // with all parts of its record
  // Nobody knows what became of a change: this layer is read again, now and twice within a minute.
  virtual void ReloadLayer(const Guid& sceneLayer) = 0;

  // An unloaded layer is an std::invalid_argument; an unknown placemark a warning and none.
  virtual PlacemarkRefPtr FindPlacemarkRef(const Guid& sceneLayerId, const Guid& dataSourceId,
                                           const std::string& placemarkId) const = 0;
  virtual PlacemarkRefPtr FindPlacemarkRef(const Guid& dataSourceId, const std::string& placemarkId) const = 0;
  // Of several parts of a record the one that the thing in the scene belongs to, highlighted or not; or none.
  virtual PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& thing) const = 0;
  virtual void SelectPlacemark(const Guid& dataSourceId, const std::string& placemarkId) const = 0;
  virtual PlacemarkRefs GetAllPlacemasks() const = 0;                                // layer by layer
  virtual TexturePtr GetPlacemarkGisSymbol(const std::string& gisSymbol) const = 0;  // or none
};

}  // namespace plom
