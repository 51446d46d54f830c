#include "Tags.h"

namespace plom {

PlacemarkLink::PlacemarkLink(const PlacemarkPtr& placemark) {
  if (!placemark) return;
  ObjectId = placemark->Id;
  ObjectType = placemark->ObjectType;
  LayerId = placemark->FeatureLayerConfigurationId;
  LayerName = placemark->LayerName;
  DataSourceSlug = placemark->DataSourceSlug;
  DataSourceId = placemark->DataSourceId;
}

}  // namespace plom
