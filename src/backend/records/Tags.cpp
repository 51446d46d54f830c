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

std::optional<std::string> TextOrNull(std::string text) {
  if (text.empty()) return std::nullopt;
  return text;
}

}  // namespace plom
