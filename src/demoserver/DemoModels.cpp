// Buildings' models.
#include "DemoService.h"

namespace plom {
namespace {

class ModelsService : public DemoService {
 public:
  explicit ModelsService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("GET", "/api/bim/{}/teams/{}/sources", Identity, &ModelsService::ListModelSources);
    Add("GET", "/api/bim/{}/teams/{}/sources/{}/nodes", Identity, &ModelsService::ListModelNodes);
    Add("GET", "/api/bim/{}/teams/{}/nodes/{}/resource/{}", Identity, &ModelsService::GetModelResource);
    Add("GET", "/api/bim/{}/teams/{}/nodes/{}/elements/{}", Identity, &ModelsService::GetModelElement);
  }

 private:
  std::string ModelNode() const { return GuidOf("source models").Text() + "|1|pavilion|0"; }

  Answer ListModelSources(const Call&) {
    constexpr int MODEL_FILE = 4;
    return {200, Format(R"([{{"Id":"{0}","Slug":"models","Type":{1}}}])", GuidOf("source models"), MODEL_FILE)};
  }
  Answer ListModelNodes(const Call& call) {
    const SitePoint place{12, -14};
    const SitePoint centre = Site.PointOf(call.Number("latitude"), call.Number("longitude"));
    const Guid layer = TeamOf(call).Layers.front().Id;
    const std::vector<std::string> layers = call.Queries("sceneLayers");
    const bool isWanted =
        layers.empty() || std::ranges::any_of(layers, [&](const auto& id) { return Guid::Parse(id) == layer; });
    if (!isWanted || std::hypot(place.East - centre.East, place.North - centre.North) > call.Number("radiusInMeters"))
      return {200, "[]"};
    const GeoCoordinate origin = Site.CoordinateOf(place),
                        southWest = Site.CoordinateOf({place.East - 5, place.North - 4}),
                        northEast = Site.CoordinateOf({place.East + 5, place.North + 4});
    return {
        200,
        Format(
            R"([{{"CompositeId":"{0}","LayerGroup":"{1}","Type":2,"AltitudeMode":1,"IsInteractive":true,)"
            R"("Origin":{{"Latitude":{2},"Longitude":{3},"Altitude":{4},"HasAltitude":true}},)"
            R"("BoundingBox":{{"SouthWest":{{"Latitude":{5},"Longitude":{6}}},"NorthEast":{{"Latitude":{7},"Longitude":{8}}}}},)"
            R"("Metadata":{{"NodeType":2,"CullMode":0,"Orientation":{{"Pitch":0,"Roll":0,"Yaw":0}}}}}}])",
            ModelNode(), layer, origin.Latitude, origin.Longitude, Site.EllipsoidalHeight(place), southWest.Latitude,
            southWest.Longitude, northEast.Latitude, northEast.Longitude)};
  }
  Answer GetModelResource(const Call& call) {
    if (call.Parts[2] != ModelNode() || call.Parts[3] != "Mesh") throw Refusal{404, "There is no such resource."};
    return {200, HouseModel(8, 3.5, 6), "model/gltf-binary"};
  }
  Answer GetModelElement(const Call& call) {
    if (call.Parts[2] != ModelNode() || call.Parts[3] != "0") throw Refusal{404, "There is no such element."};
    return {200, R"({"Id":"0","Attributes":{"Name":"Pavilion","Storeys":"1"}})"};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeModelsService(DemoOrganisation& organisation) {
  return std::make_unique<ModelsService>(organisation);
}

}  // namespace plom
