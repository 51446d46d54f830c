/*
 * Checks a placemark record and gives the derived loaders the shared steps for turning it into
 * scene objects. Load validates the record, then passes it to the derived RunLoad, which places
 * its objects and calls the helpers here for the ground mark, the label and the depth marker.
 * Heights are relative to the root of the terrain or of the ellipsoid. HeightReferenceFor and
 * IsUnderground take the same flag for this choice, so both must get the same value.
 * ConfigureInformationHelper must run before AddLabel, which writes to the helper in the
 * container.
 */
#include "PlacemarkLoader.h"

#include "AreaBuilder.h"
#include "GpsUtils.h"
#include "IDepthIndicator.h"
#include "LabelBuilders.h"
#include "LogManager.h"
#include "PlacemarkColours.h"
#include "PointsConfig.h"
#include "ProceduralMeshUtils.h"
#include "ProjectionViewModel.h"
#include "SceneExtensions.h"
#include "ShownHeights.h"
#include "SymbolsCache.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* PLACEMARK_SHADER = "Custom/TransparentSetting";

// The casts accept a null pointer, so a record without type data gets "Default", as does data of
// another kind.
std::string SubtypeNameOf(const ObjectTypeDataViewModel* data) {
  if (const auto* point = dynamic_cast<const PointDataViewModel*>(data))
    return std::string(ToText(point->PointSubtype()));
  if (const auto* line = dynamic_cast<const LineDataViewModel*>(data)) return std::string(ToText(line->LineSubtype()));
  if (const auto* custom = dynamic_cast<const CustomDataViewModel*>(data))
    return std::string(ToText(custom->CustomType));
  return "Default";
}

}  // namespace

PlacemarkLoader::PlacemarkLoader(ObjectType objectType, ISceneManager& sceneManager)
    : _objectType(objectType), _sceneManager(&sceneManager) {}

ILog& PlacemarkLoader::Log() {
  static const LogPtr log = LogManager::GetLogger<PlacemarkLoader>();
  return *log;
}

LoadedPlacemarkParts PlacemarkLoader::Load(const PlacemarkPtr& placemark, const GeoCoordinate& startCoordinates,
                                           bool ignoreObjectTypeValidation) {
  ThrowIfEmpty(placemark, "placemarkViewModel");
  if (!ignoreObjectTypeValidation) ValidateObjectType(*placemark);
  ValidatePlacemarkData(*placemark);
  return RunLoad(placemark, startCoordinates.IgnoreAltitude());
}

void PlacemarkLoader::ValidateObjectType(const PlacemarkBaseDataViewModel& placemark) const {
  if (placemark.ObjectType != _objectType)
    throw std::invalid_argument(Format("Can't load domain with id {0} and type {1}, since loader is for type {2}",
                                       placemark.Id, placemark.ObjectType, _objectType));
}

void PlacemarkLoader::ValidateGeometryType(const PlacemarkBaseDataViewModel& placemark,
                                           const std::vector<GeometryType>& expectedTypes) {
  const auto isExpected = [&](GeometryType type) {
    return std::find(expectedTypes.begin(), expectedTypes.end(), type) != expectedTypes.end();
  };
  // Both the type that the record states and that of the geometry object must be in the list. A
  // record without geometry ends in the exception below.
  if (isExpected(placemark.GeometryType) && placemark.Geometry && isExpected(placemark.Geometry->GeometryType)) return;
  std::vector<std::string> typeNames;
  for (const GeometryType type : expectedTypes) typeNames.emplace_back(ToText(type));
  throw std::invalid_argument("Invalid geometry of the placemarkViewModel with id " + placemark.Id +
                              ", required geometry type is " + Join(typeNames, " or "));
}

std::string PlacemarkLoader::FormPlacemarkName(const PlacemarkBaseDataViewModel& placemark) {
  return Format("{0}_{1}_{2}", placemark.Id, placemark.ObjectType, SubtypeNameOf(placemark.ObjectTypeData.get()));
}

// Heights within 0.1 mm of 0 count as 0: -0.00005 does, 0.0001 does not.
bool PlacemarkLoader::IsZeroAltitude(double metres) { return std::abs(metres) < 0.0001; }

bool PlacemarkLoader::HasAltitude(const PlacemarkBaseDataViewModel& placemark) {
  std::vector<double> heights;
  if (const auto* point = dynamic_cast<const PointGeometry*>(placemark.Geometry.get()))
    heights = {ShownHeight(placemark, *point)};
  else if (const auto* line = dynamic_cast<const LineGeometry*>(placemark.Geometry.get()))
    heights = ShownHeights(placemark, *line);
  else if (const auto* area = dynamic_cast<const PolygonGeometry*>(placemark.Geometry.get()))
    heights = ShownHeights(placemark, *area);
  // For geometry that is missing or of another type the list stays empty; all_of is then true, so
  // the result is false. One height is enough for true, as in {0, 0, 1.5}.
  return !std::ranges::all_of(heights, IsZeroAltitude);
}

Vector3 PlacemarkLoader::GetWorldCoordinatesFromGeodetic(const GeoCoordinate& coordinate, const GeoCoordinate& origin) {
  const Enu offset = GpsUtils::GeodeticToScene(coordinate, origin);
  // The earth curves away from a flat east-north-up plane, so a distant point at altitude 0 can
  // get an Up other than 0. If both altitudes are 0, y is set to exactly 0.
  const bool areAltitudesZero = IsZeroAltitude(coordinate.Altitude) && IsZeroAltitude(origin.Altitude);
  return Vector3(offset.East, areAltitudesZero ? 0 : offset.Up, offset.North);
}

bool PlacemarkLoader::IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const {
  // A record in Absolute mode whose heights are all 0 is measured from the terrain, not from the
  // ellipsoid.
  return placemark.AltitudeMode == AltitudeMode::Absolute && HasAltitude(placemark);
}

HeightReference PlacemarkLoader::HeightReferenceFor(bool isAbsoluteElevation) const {
  if (isAbsoluteElevation) return {&Scene().GetEllipsoidalRootContainer(), &Scene().GetEllipsoid()};
  // The last value is the y of the flat ground relative to the terrain's root. With the root 1.5 m
  // above the ground it is -1.5; loaders add it to a height above the ground to get a y relative
  // to the root.
  return {&Scene().GetLandscapeRelatedRootContainer(), &Scene().GetLandscape(), &Scene().GetOnSurfaceModeChanged(),
          -RootHeightAboveGround()};
}

bool PlacemarkLoader::IsUnderground(const Vector3& point, bool isAbsoluteElevation) const {
  if (!isAbsoluteElevation) {
    // With the root at 1.5 m, y = -1.5 gives 0 and is not underground, while y = -2 gives -0.5 and
    // is. The tolerance keeps rounding from putting an object on the surface underground.
    const float heightAboveGround = point.y + RootHeightAboveGround();
    return heightAboveGround < 0 && !IsZeroAltitude(heightAboveGround);
  }
  // A y relative to the ellipsoid says nothing about the ground, so the point is converted to
  // world coordinates and compared with the terrain.
  return Scene().HeightAboveTerrain(Scene().GetEllipsoidalRootContainer().ToWorld(point)) < 0;
}

PlacemarkInformationHelper& PlacemarkLoader::ConfigureInformationHelper(SceneObject& container,
                                                                        SceneObject& placemarkObject,
                                                                        SceneObject& projection,
                                                                        const PlacemarkBaseDataViewModel& placemark,
                                                                        bool isUnderground) {
  auto& informationHelper = container.GetOrAdd<PlacemarkInformationHelper>();
  informationHelper.PlacemarkObject = &placemarkObject;
  informationHelper.PlacemarkProjectionObject = &projection;
  informationHelper.DefaultProjectionColor = placemark.SecondColor;
  // Marks made by CreatePointProjection have a MeshRenderer and their own texture, so they get no
  // dashes here.
  if (projection.Get<ProjectionRenderer>()) informationHelper.DefaultTextureForProjection = DashTexture();
  informationHelper.IsUnderground = isUnderground;
  return informationHelper;
}

Ref<SceneObject> PlacemarkLoader::CreateLineProjection(const PlacemarkBaseDataViewModel& placemark,
                                                       const std::vector<Vector3>& line, float heightAboveGround,
                                                       std::optional<bool> direction) const {
  constexpr float SEGMENT_LENGTH = 0.5f;  // metres; short segments follow the relief of the ground
  std::vector<Vector3> vertices = line;
  // The heights of the input line are replaced, so the mark starts at the flat ground even for a
  // deep line. With heightAboveGround 0 and the root at 1.5 m, y is -1.5.
  for (Vector3& vertex : vertices) vertex.y = heightAboveGround - RootHeightAboveGround();
  const auto groundMark = AreaBuilder::CreateDashedProjection(
      ProceduralMeshUtils::DetailLineVertices(vertices, SEGMENT_LENGTH),
      FormProjectionName(FormPlacemarkName(placemark)), ColourOrFallback(placemark, placemark.SecondColor), direction);
  groundMark->Add<ProjectionViewModel>().Construct(placemark.DataSourceId, placemark.Id);
  auto& renderer = *groundMark->Get<ProjectionRenderer>();
  // One height is needed per vertex of the finished mesh, whose count can differ from that of the
  // input line. The reference is the terrain even if the placemark itself is measured from the
  // ellipsoid.
  groundMark->Add<OnSurfaceLine>().Init(renderer, std::vector<float>(renderer.Vertices().size(), heightAboveGround),
                                        HeightReferenceFor(false));
  return groundMark;
}

Ref<SceneObject> PlacemarkLoader::CreatePointProjection(const PlacemarkBaseDataViewModel& placemark,
                                                        const Vector3& markPosition, float width) const {
  constexpr float MARK_HEIGHT = 0.01f;  // metres above the ground
  const auto groundMark = SceneObject::Create(FormProjectionName(FormPlacemarkName(placemark)));
  groundMark->SetPosition({markPosition.x, MARK_HEIGHT - RootHeightAboveGround(), markPosition.z});
  // The rotation lays the quad flat. Its local x and y then run along the ground, so the width
  // goes into these two scales.
  groundMark->SetEuler({90, 0, 0});
  groundMark->SetLocalScale({width, width, 1});
  auto& renderer = groundMark->Add<MeshRenderer>();
  renderer.SetSharedMesh(QuadMesh());
  const auto material = std::make_shared<Material>("Projection");
  material->SetMainColour(HexToColor(ColourOrFallback(placemark, placemark.SecondColor)));
  material->SetMainTexture(PointsConfig::ProjectionTexture());
  renderer.SetSharedMaterial(material);
  groundMark->Add<MeshCollider>();
  groundMark->Add<DepthMarker>();
  groundMark->Add<ProjectionViewModel>().Construct(placemark.DataSourceId, placemark.Id);
  groundMark->Add<OnSurfaceObject>().Init(MARK_HEIGHT, HeightReferenceFor(false));
  return groundMark;
}

void PlacemarkLoader::AddLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                               const SceneObject& object, double altitude,
                               const HeightReference& heightReference) const {
  if (!HasLabel(placemark)) return;
  const Vector3 objectPosition = object.Position();
  const bool hasRenderer = object.GetInChildren<Renderer>() != nullptr;
  // The label goes to the top of the object: with altitude 2 and bounds that reach 0.5 m above the
  // position, its height is 2.5. Without a renderer, the altitude alone is used.
  const float heightAbovePosition = hasRenderer ? GetObjectBounds(object).Maximum.y - objectPosition.y : 0;
  container.Get<PlacemarkInformationHelper>()->PlacemarkLabelObject = PointLabelBuilder::CreateLabel(
      placemark, container, {objectPosition.x, static_cast<float>(altitude) + heightAbovePosition, objectPosition.z},
      heightReference, Scene());
}

void PlacemarkLoader::AddDepthMarker(SceneObject& object, float metresAboveObject) {
  const auto marker = SceneObject::Create("Depth", &object);
  // The offset is added to the current position, so the object must be placed before this call. A
  // negative offset puts the marker below the position.
  marker->SetPosition(object.Position() + UP * metresAboveObject);
  marker->Add<DepthMarker>();
}

Ref<SceneObject> PlacemarkLoader::CreateFallbackBall(const PlacemarkBaseDataViewModel& placemark,
                                                     SceneObject& container, const Vector3& position, double altitude,
                                                     const HeightReference& heightReference) {
  constexpr float BALL_SIZE = 0.3f;  // metres
  const auto ball = PointsConfig::CreateBoundingBox(Point3DShape::Sphere);
  ball->SetName(FormPlacemarkName(placemark));
  ball->SetParent(&container);
  ball->SetLocalScale(Vector3(BALL_SIZE));
  ball->SetPosition(position + UP * heightReference.DefaultSurfaceHeight);
  ball->Get<MeshRenderer>()->SetSharedMaterial(NewPlacemarkMaterial(ColourOrFallback(placemark, placemark.MainColor)));
  ball->Add<PlacemarkController>();
  ball->Add<DepthMarker>();
  ball->Add<OnSurfaceObject>().Init(altitude, heightReference);
  return ball;
}

MaterialPtr NewPlacemarkMaterial(const std::string& colour) {
  auto material = std::make_shared<Material>(PLACEMARK_SHADER);
  material->SetMainColour(HexToColor(colour));
  return material;
}

MaterialPtr MaterialsByColour::Get(const std::string& colour) {
  // operator[] inserts a null entry for a new colour, and the reference lets the next line fill
  // it. The key is the exact text, so "#FF0000" and "#ff0000" get two materials. A change to a
  // material from here shows on the placemarks that share it.
  MaterialPtr& material = _materialsByColour[colour];
  if (!material) material = NewPlacemarkMaterial(colour);
  return material;
}

}  // namespace plom
