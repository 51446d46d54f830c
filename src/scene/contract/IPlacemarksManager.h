// Finds, adds and deletes the placemarks in the scene.
#pragma once

#include "GeoCoordinate.h"
#include "PlacemarkRef.h"
#include "Texture.h"

namespace plom {

class IPlacemarksManager {
 public:
  using PlacemarkRefs = std::vector<PlacemarkRefPtr>;

  virtual ~IPlacemarksManager() = default;
  // Raised when the user has added, changed or deleted a record of this layer, also if the outcome is unknown.
  // Responses that were requested before the change may be outdated.
  Event<const Guid&> LayerRecordsChanged;

  // Adds a placemark and removes all old parts of the same record. Returns null if the placemark cannot be built.
  virtual PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation) = 0;
  virtual void DeletePlacemark(const PlacemarkRef& placemark) = 0;  // deletes all parts of its record
  // Call this if the outcome of a change is unknown. Reloads the layer now, and twice more within a minute.
  virtual void ReloadLayer(const Guid& sceneLayer) = 0;

  // Find a placemark by its ids. Both functions return null and log a warning if there is no such placemark. The
  // function with sceneLayerId throws std::invalid_argument if this layer is not loaded.
  virtual PlacemarkRefPtr FindPlacemarkRef(const Guid& sceneLayerId, const Guid& dataSourceId,
                                           const std::string& placemarkId) const = 0;
  virtual PlacemarkRefPtr FindPlacemarkRef(const Guid& dataSourceId, const std::string& placemarkId) const = 0;
  // Returns the part of a record that has this component, or null. The component may also be that of the highlighted
  // copy.
  virtual PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& controller) const = 0;
  virtual void SelectPlacemark(const Guid& dataSourceId, const std::string& placemarkId) const = 0;
  virtual PlacemarkRefs GetAllPlacemasks() const = 0;                                // grouped by layer
  virtual TexturePtr GetPlacemarkGisSymbol(const std::string& gisSymbol) const = 0;  // null if there is no such symbol
};

}  // namespace plom
