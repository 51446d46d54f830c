// Returns 3D models of buildings: a pavilion near the simulated walk, and halls of a station farther east in several
// formats and compressions. The site's description may add more models.
#include "DemoBuilding.h"
#include "DemoService.h"
#include "Files.h"

namespace plom {
namespace {

// A model and its data source. SourceType, NodeType and AltitudeMode are enum values of the backend's records.
struct DemoModel {
  // Models with the same slug belong to the same source, and the source's id is derived from the
  // slug alone. Its SourceType should therefore be the same in each of these models, because
  // ListModelSources keeps one record per slug.
  const char* SourceSlug;
  int SourceType;
  std::string Name;
  int NodeType;
  // The south-west corner of the bounding box. Width extends from here to the east and Depth to
  // the north.
  SitePoint Position;
  double Width, Depth;
  // With 1, DescribeNode sends the ellipsoidal height of the position as the altitude, otherwise
  // 0.
  int AltitudeMode;
  bool IsInteractive;
  // JSON that DescribeNode inserts without quoting, so it must be a complete object.
  // GetModelResource also compares it with I3S_METADATA to decide whether the model has a texture.
  std::string Metadata;
  // Called for each request of the mesh that is not answered from the server's cache, possibly by
  // several threads at once.
  std::function<std::string()> CreateMeshFile;
};

// The hall is built at the first call and shared by all models that use it. C++ initializes a
// local static only once even if concurrent mesh requests arrive together.
const DemoBuilding& StationHall() {
  static const DemoBuilding stationHall;
  return stationHall;
}

constexpr double LENGTH = DemoBuilding::FULL_LENGTH, WIDTH = DemoBuilding::WIDTH;
constexpr const char* I3S_METADATA = R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true,"CullFace":"back"},)"
                                     R"("TextureDefinitions":{"Atlas":true,"Image":{"Size":256}}})";
// Rotates GLB models so that the file's x axis points east.
constexpr const char *GLB_METADATA = R"({"NodeType":2,"CullMode":2,"Orientation":{"Pitch":0,"Roll":0,"Yaw":180}})",
                     *PAVILION = "pavilion";
// The halls stand in a row, 160 m apart from east 240 to east 1040, and show the same building in
// different formats. Names must differ within a source, because ModelIdOf distinguishes models
// only by slug and name.
const std::vector<DemoModel> MODELS = {
    {"models",
     4,
     PAVILION,
     2,
     {12, -14},
     10,
     8,
     1,
     true,
     R"({"NodeType":2,"CullMode":0,"Orientation":{"Pitch":0,"Roll":0,"Yaw":0}})",
     [] { return CreateHouseModel(8, 3.5, 6); }},
    {"halls",
     0,
     "entrance",
     0,
     {240, -7},
     LENGTH,
     WIDTH,
     1,
     true,
     I3S_METADATA,
     [] { return StationHall().CreateI3sMesh(); }},
    {"halls",
     0,
     "waiting",
     0,
     {400, -7},
     LENGTH,
     WIDTH,
     0,
     false,
     I3S_METADATA,
     [] { return StationHall().CreateI3sMesh(false); }},
    {"design",
     2,
     "platform",
     1,
     {560, -7},
     LENGTH,
     WIDTH,
     0,
     true,
     R"({"NodeType":1,"CategoryName":"Station","CullMode":2,"Orientation":{"Pitch":0,"Roll":0,"Yaw":0}})",
     [] { return StationHall().CreateIModel(); }},
    {"files", 4, "depot", 2, {720, -7}, LENGTH, WIDTH, 1, true, GLB_METADATA, [] { return StationHall().CreateGlb(); }},
    {"files",
     4,
     "store",
     2,
     {880, -7},
     LENGTH,
     WIDTH,
     1,
     true,
     GLB_METADATA,
     [] { return StationHall().CreateGlb(GlbWriter::Compression::Views); }},
    {"files", 4, "workshop", 2, {1040, -7}, LENGTH, WIDTH, 1, true, GLB_METADATA, [] {
       return StationHall().CreateGlb(GlbWriter::Compression::Meshes);
     }}};

// Builds the id that clients send back to request a mesh or an element, for example "<id of the
// source halls>|1|entrance|0". FindModel compares complete ids, so any change of this format
// applies to both directions.
std::string ModelIdOf(const DemoModel& model) {
  return GuidFromText(std::string("source ") + model.SourceSlug).Text() + "|1|" + model.Name + "|0";
}

class ModelsService : public DemoService {
 public:
  explicit ModelsService(DemoOrganisation& organisation) : DemoService(organisation), _models(MODELS) {
    // Adds the site's own buildings behind the built-in models. The number in the name is the size
    // of the list before the insertion, so with the seven built-in models the first is "building
    // 7", which keeps the names unique. Width and depth are 0, so the bounding box shrinks to a
    // point. The file is read only when its mesh is requested.
    for (const SiteBuilding& building : Site.Buildings)
      _models.push_back({"files", 4, "building " + std::to_string(_models.size()), 2, building.Position, 0, 0, 1, true,
                         GLB_METADATA, [file = building.ModelPath] { return ReadFile(file); }});
    using enum Access;
    AddRoute("GET", "/api/bim/{}/teams/{}/sources", Identity, &ModelsService::ListModelSources);
    AddRoute("GET", "/api/bim/{}/teams/{}/sources/{}/nodes", Identity, &ModelsService::ListModelNodes);
    // Creating a mesh can take long, so this route runs without the server's data lock. Its
    // handler may therefore only read data that does not change while the server runs.
    AddRoute("GET", "/api/bim/{}/teams/{}/nodes/{}/resource/{}", Identity, &ModelsService::GetModelResource,
             CONCURRENT_ROUTE);
    AddRoute("GET", "/api/bim/{}/teams/{}/nodes/{}/elements/{}", Identity, &ModelsService::GetModelElement);
  }

 private:
  // Computes the id of each model until one is equal. Throws a 404, which the server turns into
  // the response, so callers always get a valid model.
  const DemoModel& FindModel(const std::string& id) const {
    const auto foundModel = std::ranges::find(_models, id, &ModelIdOf);
    if (foundModel == _models.end()) throw HttpError{404, "There is no such model."};
    return *foundModel;
  }

  ServiceResponse ListModelSources(const ApiCall&) {
    // The map merges the models of one source into one record and sorts the records by slug:
    // design, files, halls, models.
    std::map<std::string, std::string> sourceRecords;
    for (const DemoModel& model : _models)
      sourceRecords[model.SourceSlug] =
          Format(R"({{"Id":"{0}","Slug":"{1}","Type":{2}}})", GuidFromText(std::string("source ") + model.SourceSlug),
                 model.SourceSlug, model.SourceType);
    std::vector<std::string> records;
    for (const auto& [slug, record] : sourceRecords) records.push_back(record);
    return {200, "[" + Join(records, ",") + "]"};
  }

  // Lists the models of one source, the third path argument, within a radius. The distance is
  // measured to the south-west corner of a model, not to its centre or nearest wall. All models
  // count as part of the first layer of the team, so a request for other layers only gets an empty
  // list.
  ServiceResponse ListModelNodes(const ApiCall& apiCall) {
    const SitePoint searchCentre = Site.ToSitePoint(apiCall.QueryNumber("latitude"), apiCall.QueryNumber("longitude"));
    const Guid modelLayerId = FindRequestedTeam(apiCall).Layers.front().Id;
    const std::vector<std::string> requestedLayerIds = apiCall.QueryParameters("sceneLayers");
    // A request without any sceneLayers parameter means all layers.
    const bool isLayerRequested =
        requestedLayerIds.empty() ||
        std::ranges::any_of(requestedLayerIds, [&](const auto& id) { return Guid::Parse(id) == modelLayerId; });
    std::vector<std::string> nodes;
    for (const DemoModel& model : _models) {
      const double distanceFromCentre =
          std::hypot(model.Position.East - searchCentre.East, model.Position.North - searchCentre.North);
      if (isLayerRequested && model.SourceSlug == apiCall.PathArguments[2] &&
          distanceFromCentre <= apiCall.QueryNumber("radiusInMeters"))
        nodes.push_back(DescribeNode(model, modelLayerId));
    }
    return {200, "[" + Join(nodes, ",") + "]"};
  }

  std::string DescribeNode(const DemoModel& model, const Guid& modelLayerId) const {
    constexpr int ABSOLUTE_ALTITUDE_MODE = 1;
    const GeoCoordinate southWest = Site.ToGeoCoordinate(model.Position),
                        northEast =
                            Site.ToGeoCoordinate({model.Position.East + model.Width, model.Position.North + model.Depth});
    // The arguments 5 and 6 appear twice, because the origin of a node is also the south-west
    // corner of its bounding box. Doubled braces stand for single ones in the JSON.
    return Format(
        R"({{"CompositeId":"{0}","LayerGroup":"{1}","Type":{2},"AltitudeMode":{3},"IsInteractive":{4},)"
        R"("Origin":{{"Latitude":{5},"Longitude":{6},"Altitude":{7},"HasAltitude":true}},)"
        R"("BoundingBox":{{"SouthWest":{{"Latitude":{5},"Longitude":{6}}},"NorthEast":{{"Latitude":{8},"Longitude":{9}}}}},)"
        R"("Metadata":{10}}})",
        ModelIdOf(model), modelLayerId, model.NodeType, model.AltitudeMode, model.IsInteractive ? "true" : "false",
        southWest.Latitude, southWest.Longitude,
        model.AltitudeMode == ABSOLUTE_ALTITUDE_MODE ? Site.EllipsoidalHeight(model.Position) : 0, northEast.Latitude,
        northEast.Longitude, model.Metadata);
  }

  ServiceResponse GetModelResource(const ApiCall& apiCall) {
    const DemoModel& model = FindModel(apiCall.PathArguments[2]);
    if (apiCall.PathArguments[3] == "Mesh") return {200, model.CreateMeshFile(), "application/octet-stream"};
    // Only the I3S halls have a separate texture, and they share the same one. For other models a
    // request for it ends with the 404 below.
    if (apiCall.PathArguments[3] == "Texture" && model.Metadata == I3S_METADATA)
      return {200, StationHall().CreateI3sTexture(), PNG_MIME_TYPE};
    throw HttpError{404, "There is no such resource."};
  }

  // Returns the attributes of a part of a model. Windows have no attributes, so the status for them is 404.
  ServiceResponse GetModelElement(const ApiCall& apiCall) {
    const DemoModel& model = FindModel(apiCall.PathArguments[2]);
    const std::string& elementId = apiCall.PathArguments[3];
    if (model.Name == PAVILION && elementId == "house")
      return {200, R"({"Id":"house","Attributes":{"Name":"Pavilion","Storeys":"1"}})"};
    // Text that is not a number becomes -1, and the cast turns negative values into huge ones. The
    // single comparison with the number of elements thus refuses "abc", "-3" and indices past the
    // end alike.
    const auto elementIndex = static_cast<std::size_t>(ParseInteger(elementId).value_or(-1));
    if (model.Name == PAVILION || elementIndex >= StationHall().Elements().size())
      throw HttpError{404, "There is no such element."};
    const DemoBuilding::Element& element = StationHall().Elements()[elementIndex];
    if (element.Surface == DemoBuilding::Finish::Glass) throw HttpError{404, "The element has no attributes."};
    // Three indices form a triangle, so a shape with 36 indices is reported with 12 triangles.
    return {200, Format(R"({{"Id":"{0}","Attributes":{{"Name":"{1}","Building":"{2}","Triangles":"{3}"}}}})", elementId,
                        element.Name, model.Name, element.Shape.Indices().size() / 3)};
  }

  // Filled in the constructor and only read afterwards. GetModelResource depends on this, because
  // it runs without a lock.
  std::vector<DemoModel> _models;
};

}  // namespace

std::unique_ptr<DemoService> MakeModelsService(DemoOrganisation& organisation) {
  return std::make_unique<ModelsService>(organisation);
}

}  // namespace plom
