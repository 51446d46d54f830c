#include "Tags.h"

namespace plom {

PlacemarkLink::PlacemarkLink(const PlacemarkPtr& placemark) {
  if (!placemark) return;
  ObjectId = TextOrNull(placemark->Id);
  ObjectType = placemark->ObjectType;
  LayerId = placemark->FeatureLayerConfigurationId;
  LayerName = TextOrNull(placemark->LayerName);
  DataSourceSlug = TextOrNull(placemark->DataSourceSlug);
  DataSourceId = placemark->DataSourceId;
}

std::optional<std::string> TextOrNull(std::string text) {
  if (text.empty()) return std::nullopt;
  return text;
}

}  // namespace plom
