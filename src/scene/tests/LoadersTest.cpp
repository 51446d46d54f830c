#include "DemoSite.h"
#include "GpsUtils.h"
#include "LabelControllers.h"
#include "LineLoaders.h"
#include "NodePlacement.h"
#include "Rays.h"
#include "SceneRig.h"
#include "SymbolsCache.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

TEST_F(SceneTest, ObjectsOnGroundAreNotUnderground) {
  Scene->SetLandscapeMode(true);  // shows the relief, because the site has a slope
  ASSERT_TRUE(Load());
  int relative = 0, absolute = 0;
  for (const PlacemarkRefPtr& placemark : Placemarks->GetAllPlacemasks()) {
    const auto* data =
        dynamic_cast<const ObjectPointDataViewModel*>(placemark->PlacemarkViewModel->ObjectTypeData.get());
    if (!data || data->BoundingBoxHeight.value_or(0) <= 0) continue;
    EXPECT_FALSE(placemark->IsUnderground()) << placemark->PlacemarkViewModel->Title;
    ++(placemark->IsAbsoluteElevation ? absolute : relative);
  }
  EXPECT_GT(relative, 50);
  EXPECT_GT(absolute, 5);
}

// Tests records without a shape, and a record of a layer with heights above the ellipsoid.
TEST_F(SceneTest, PointsUseTheirOwnHeight) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  const struct {
    const char* Title;
    float Depth, HeadingDegrees;
  } cases[]{{"Unsorted record 4", 0, 0}, {"Survey mark 5", 0, 0}, {"Lateral 9", 2, 35}};
  for (const auto& [title, depth, heading] : cases) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    ASSERT_TRUE(placemark);
    const Vector3 position = placemark->Placemark().Position();
    EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint(position).y - position.y, depth, 0.03f);
    EXPECT_NEAR(placemark->Placemark().Euler().y, heading, 0.01f);
  }
}

// The scene's origin may get an altitude from a receiver. This must not change the height of objects that are added.
TEST_F(SceneTest, NewObjectsIgnoreAltitudeOfOrigin) {
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  const auto height = [&](const PlacemarkRefPtr& placemark) {
    const auto* line = placemark->Placemark().Get<VertexRenderer>();
    return placemark->Placemark().ToWorld(line ? line->Vertices().front() : Vector3(0)).y;
  };
  for (const char* title : {"Water main", "Gas main", "Manhole 5", "Hydrant 4"}) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    ASSERT_TRUE(placemark);
    const float before = height(placemark);
    const PlacemarkRefPtr later =
        Placemarks->AddPlacemark(placemark->PlacemarkViewModel, GeoCoordinate(Site.Latitude, Site.Longitude, 45));
    Rig.RunFrames(2);
    EXPECT_NEAR(height(later), before, 1e-3f);
  }
}

// Points with the same latitude and longitude have the same horizontal position in the scene at any altitude: the user,
// records and models.
TEST_F(SceneTest, AltitudeDoesNotChangeHorizontalPosition) {
  constexpr double ALTITUDE = 2000, CENTIMETRE = 0.01;  // metres
  const GeoCoordinate position(Site.Latitude + 0.01, Site.Longitude - 0.02);
  const auto expectAtCoordinate = [&](const SceneObject& object, const Vector3& point) {
    const Vector3 world = object.ToWorld(point);
    EXPECT_LT(GeoCoordinate::Distance(Location->GetLocation(world).IgnoreAltitude(), position), CENTIMETRE);
    EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint(world, 0), ALTITUDE, CENTIMETRE);
  };
  Scene->RotateSceneRoot(35);
  Scene->TranslateSceneRoot(Vector3(2, 0, 3), true);

  auto record = std::make_shared<PlacemarkBaseDataViewModel>();
  const auto line = std::make_shared<LineGeometry>();
  line->Points = {{position.Latitude, position.Longitude, ALTITUDE},
                  {position.Latitude, position.Longitude + 0.0001, ALTITUDE}};
  record->Id = "17";
  record->Geometry = line;
  record->GeometryType = GeometryType::Line;
  record->AltitudeMode = AltitudeMode::Absolute;
  const LoadedPlacemarkParts parts = UnknownLoader(*Scene).Load(record, Site, true);
  parts.PlacemarkContainer->SetParent(&Scene->GetEllipsoidalPlacemarksContainer(), Keep::LocalPlacement);
  Rig.RunFrames(2);
  const auto& pipe = *parts.PlacemarkContainer->GetInChildren<VertexRenderer>();
  expectAtCoordinate(pipe.Object(), pipe.Vertices().front());

  BimNodeViewModel node;
  node.Origin = {position.Latitude, position.Longitude, ALTITUDE};
  node.AltitudeMode = AltitudeMode::Absolute;
  const auto model = CreateNodeContainer(node, *Scene, *Location, true);
  Rig.RunFrames(2);
  expectAtCoordinate(*model, Vector3(0));
}

// At a distance of 2 km, the curvature of the Earth lowers the surface by 31 cm.
TEST_F(SceneTest, DistantLinesAndAreasKeepHeight) {
  const auto placemark = [&](GeometryPtr geometry, ObjectTypeDataPtr data) {
    auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = "17";
    record->GeometryType = geometry->GeometryType;
    record->Geometry = std::move(geometry);
    record->ObjectTypeData = std::move(data);
    return record;
  };
  const std::vector<PointGeometry> vertices{{Site.Latitude + 0.018, Site.Longitude, -1},
                                            {Site.Latitude + 0.018, Site.Longitude + 0.0001, -1},
                                            {Site.Latitude + 0.0181, Site.Longitude, -1}};
  const auto line = std::make_shared<LineGeometry>();
  const auto polygon = std::make_shared<PolygonGeometry>();
  line->Points = polygon->Points = vertices;
  UnknownLoader loader(*Scene);
  const auto area = placemark(polygon, nullptr);
  for (const PlacemarkPtr& record : {placemark(line, nullptr), area, area}) {  // twice: loading changes the area's type
    const LoadedPlacemarkParts parts = loader.Load(record, Site, true);
    Rig.RunFrames(2);
    const auto& shape = *parts.PlacemarkContainer->GetInChildren<VertexRenderer>();
    EXPECT_NEAR(shape.Vertices().front().y, -1 - USER_HEIGHT, 1e-3f);
    EXPECT_TRUE(parts.PlacemarkContainer->Get<PlacemarkInformationHelper>()->IsUnderground);
    EXPECT_NEAR(parts.Projection->Get<VertexRenderer>()->Vertices().front().y, -USER_HEIGHT, 0.1f);
    if (record == area) {
      EXPECT_EQ(shape.Object().Get<MeshRenderer>()->SharedMaterial()->MainColour().A, 0.5f);
    }
  }
}

// Loads the part of the demo site that has unusual records, as real offices do. Their heights are not tested here, but
// by scripts, which compare them with the street.
TEST_F(SceneTest, ShowsUnusualRecords) {
  SceneLoadRequest request = RequestAtSite();
  const GeoCoordinate offset = GpsUtils::ConvertMetersToGeodetic(-300, 380, 0, Site.Latitude);
  request.StartLocation = {Site.Latitude + offset.Latitude, Site.Longitude + offset.Longitude};
  Location->UpdateOriginLocation(request.StartLocation);
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result());
  Rig.RunFrames(2);
  EXPECT_EQ(PlacemarkCount(), 11u);  // one more record is invalid

  const Colour gas = HexToColor("#FDD835");
  const auto colourOf = [](const SceneObject& object) {
    return object.Get<MeshRenderer>()->SharedMaterial()->MainColour();
  };
  const PlacemarkRefPtr main = Find("Pale main"), zone = Find("Pale zone"), chamber = Find("Old chamber");
  ASSERT_TRUE(main && zone && chamber);
  EXPECT_EQ(colourOf(main->Placemark()), gas);
  EXPECT_EQ(colourOf(*main->PlacemarkProjection), gas);
  EXPECT_EQ(colourOf(zone->Placemark()), CLEAR);  // the zone is transparent, or it would hide the main
  EXPECT_EQ(colourOf(*zone->PlacemarkProjection), gas);

  const Bounds bounds = GetObjectBounds(chamber->Placemark());
  EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint(bounds.Centre()).y - bounds.Minimum.y, 1.5, 0.03);
}

// After an edit, a single record is added with the heights that the server stores. Here, 9999 means that there is no
// height.
TEST_F(SceneTest, IgnoresInvalidHeightOfSingleRecord) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
  const auto line = std::make_shared<LineGeometry>(*record->GetLineGeometry().at(0));
  line->Points[1].Altitude = 9999;
  record->Geometry = line;
  const PlacemarkRefPtr pipe = Placemarks->AddPlacemark(record, Site);
  Rig.RunFrames(2);
  const Bounds bounds = GetObjectBounds(pipe->Placemark());
  EXPECT_LT(bounds.Maximum.y, -USER_HEIGHT);
  EXPECT_EQ(line->Points[1].Altitude, 9999);
}

// Some records have a depth, although they say that the height is absolute. The loader uses the interpretation that is
// nearer to the true ground, although a flat ground is drawn here.
TEST_F(SceneTest, OldManholeReachesDownFromGround) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Manhole 5")->PlacemarkViewModel);
  const DemoSite site(DemoSite::DemoDescription());
  const SitePoint uphill{1.5, 70};
  const GeoCoordinate position = site.CoordinateOf(uphill);
  for (const double height : {-1.5, site.EllipsoidalHeight(uphill) - 1.5}) {
    record->AltitudeMode = AltitudeMode::Absolute;
    record->Geometry = std::make_shared<PointGeometry>(position.Latitude, position.Longitude, height);
    const PlacemarkRefPtr manhole = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    EXPECT_NEAR(GetObjectBounds(manhole->Placemark()).Minimum.y, -USER_HEIGHT - 1.5, 0.03) << height;
  }
}

// The record of a manhole may have no height, that of the cover, or that of the floor.
TEST_F(SceneTest, ManholesDoNotStickOutOfStreet) {
  ASSERT_TRUE(Load());
  const struct {
    const char* Title;
    double Altitude;
    float Lowest, Highest;  // metres above the ground
  } cases[]{{"Manhole 5", 0, -0.5f, 0},
            {"Manhole 5", 0.03, -0.5f, 0},
            {"Valve chamber 2", 0, -0.5f, 0},
            {"Inspection shaft 3", 0, -1.5f, 0},
            {"Inspection shaft 3", 0.03, -1.47f, 0.03f},
            {"Inspection shaft 3", -2, -2, -0.5f}};
  for (const auto& [title, altitude, lowest, highest] : cases) {
    SCOPED_TRACE(Format("{0} {1}", title, altitude));
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find(title)->PlacemarkViewModel);
    if (const auto* data = dynamic_cast<const ObjectPointDataViewModel*>(record->ObjectTypeData.get())) {
      const auto dataWithoutSize = std::make_shared<ObjectPointDataViewModel>(*data);
      dataWithoutSize->BoundingBoxHeight.reset();
      record->ObjectTypeData = dataWithoutSize;
    }
    record->Id = "manhole";
    record->Altitude = 0;
    record->Geometry = std::make_shared<PointGeometry>(Site.Latitude, Site.Longitude, altitude);
    const PlacemarkRefPtr manhole = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    const Bounds bounds = GetObjectBounds(manhole->Placemark());
    EXPECT_NEAR(bounds.Minimum.y + USER_HEIGHT, lowest, 0.01);
    EXPECT_NEAR(bounds.Maximum.y + USER_HEIGHT, highest, 0.01);
  }
}

TEST_F(SceneTest, ShowsPlaceholderIfLoaderFails) {
  ASSERT_TRUE(Load());
  ASSERT_TRUE(Find("Substation 1"));  // a model, for which there is no loader
  EXPECT_GT(Rig.LogCount("default loader will be used"), 0);
  const auto pipe = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
  pipe->ObjectTypeData = nullptr;
  pipe->Latitude = Site.Latitude;
  pipe->Longitude = Site.Longitude;
  for (const bool isHighlighted : {false, true}) {
    Placemarks->HighlightsPlaceholders = isHighlighted;
    const PlacemarkRefPtr placeholder = Placemarks->AddPlacemark(pipe, Site);
    ASSERT_TRUE(placeholder);
    const Colour colour =
        placeholder->PlacemarkContainer->GetInChildren<Renderer>(true)->SharedMaterial()->MainColour();
    EXPECT_EQ(colour == (Colour{1, 0, 0, 1}), isHighlighted);
  }
}

// In some records, all vertices have the same position.
TEST_F(SceneTest, LinesAndAreasWithoutExtentGetLabels) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  const auto line = std::make_shared<LineGeometry>();
  const auto polygon = std::make_shared<PolygonGeometry>();
  line->Points = polygon->Points = std::vector(3, PointGeometry(Site.Latitude, Site.Longitude, -1));
  for (const GeometryPtr& geometry : {GeometryPtr(line), GeometryPtr(polygon)}) {
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = "17";
    record->GeometryType = geometry->GeometryType;
    record->Geometry = geometry;
    record->LabelConfiguration = {LabelMarkerViewModel::Pin, true, true};
    const PlacemarkRefPtr placemark = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    const auto labels = placemark->PlacemarkContainer->GetAllInChildren<AbstractLabelController>();
    ASSERT_FALSE(labels.empty());
    for (const auto* label : labels) EXPECT_NEAR(label->Object().Position().x, 0, 1e-3f);
  }
}

TEST_F(SceneTest, ShowsAreaWithUnknownLabelMarker) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Flood zone")->PlacemarkViewModel);
  record->LabelConfiguration = {static_cast<LabelMarkerViewModel>(9), true, true};
  const PlacemarkRefPtr area = Placemarks->AddPlacemark(record, Site);
  ASSERT_TRUE(area);
  EXPECT_TRUE(area->PlacemarkContainer->GetInChildren<AbstractLabelController>());
}

// If an outline crosses itself many times, the outline is drawn, but not the area inside it.
TEST_F(SceneTest, ShowsOnlyOutlineOfSelfIntersectingArea) {
  ASSERT_TRUE(Load());
  const auto polygon = std::make_shared<PolygonGeometry>();
  for (int i = 0; i < 3000; ++i)
    polygon->Points.emplace_back(Site.Latitude + i * 7919 % 997 * 1e-7, Site.Longitude + i * 104729 % 1009 * 1e-7);
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Flood zone")->PlacemarkViewModel);
  record->Geometry = polygon;
  const PlacemarkRefPtr area = Placemarks->AddPlacemark(record, Site);
  const auto& outline = *area->PlacemarkProjection->Get<VertexRenderer>();
  ASSERT_TRUE(Rig.RunUntil([&] { return outline.IsBuilt() && area->Placemark().Get<VertexRenderer>()->IsBuilt(); }));
  Rig.RunFrames(2);
  RayHit hit;
  EXPECT_FALSE(CastRay(*area->Placemark().Get<MeshCollider>(), {{0.1f, 5, 0.1f}, -UP}, 100, hit));
  EXPECT_LT(glm::length(GetObjectBounds(*area->PlacemarkContainer).Size()), 50);
}

TEST_F(SceneTest, InvalidAreaThrowsWithReason) {
  PlacemarkBaseDataViewModel record;
  record.Id = "17";
  record.ObjectType = ObjectType::Area;
  record.GeometryType = GeometryType::Polygon;
  const auto polygon = std::make_shared<PolygonGeometry>();
  polygon->Points.resize(2);
  record.Geometry = polygon;
  try {
    AreaLoader(*Scene).Load(std::make_shared<PlacemarkBaseDataViewModel>(record), Site);
    ADD_FAILURE();
  } catch (const std::invalid_argument& error) {
    EXPECT_STREQ(error.what(),
                 "Invalid geometry of the area placemarkViewModel with id 17, area should have at least 3 points, it "
                 "has 2");
  }
}

TEST_F(SceneTest, InvalidPipesThrowWithReason) {
  PipeObjectLoader loader(*Scene);
  const auto line = [&](int points) {
    auto geometry = std::make_shared<LineGeometry>();
    geometry->Points.resize(static_cast<std::size_t>(points), PointGeometry(Site.Latitude, Site.Longitude));
    return geometry;
  };
  const auto multiGeometry = [](std::vector<GeometryPtr> parts) {
    auto geometry = std::make_shared<MultiGeometry>();
    geometry->Geometries = std::move(parts);
    return geometry;
  };
  const auto pipe = std::make_shared<PipeLineDataViewModel>();
  const struct {
    plom::ObjectType Type;
    GeometryPtr Geometry;
    ObjectTypeDataPtr Data;
    const char* Problem;
  } cases[]{
      {ObjectType::Point, line(2), pipe, "Can't load domain with id 17 and type Point, since loader is for type Line"},
      {ObjectType::Line, nullptr, pipe,
       "Invalid geometry of the placemarkViewModel with id 17, required geometry type is MultiGeometry or Line"},
      {ObjectType::Line, line(1), pipe,
       "Invalid geometry of the tube placemarkViewModel with id 17, line should have at least 2 points, it has 1"},
      {ObjectType::Line, multiGeometry({line(2), line(2)}), pipe,
       "Invalid geometry of the tube placemarkViewModel with id 17, multigeometry should have 1 line, it has 2"},
      {ObjectType::Line, multiGeometry({nullptr}), pipe,
       "Invalid geometry of the tube placemarkViewModel with id 17, multigeometry should have 1 line, it has 0"},
      {ObjectType::Line, multiGeometry({line(2)}), pipe, "Invalid geometry for the pipe."},
      {ObjectType::Line, line(2), nullptr,
       "Object type data should be 'PipeDataViewModel' configuration for placemark '17'"}};
  for (const auto& [type, geometry, data, problem] : cases) {
    const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
    placemark->Id = "17";
    placemark->ObjectType = type;
    placemark->GeometryType = geometry ? geometry->GeometryType : GeometryType::Line;
    placemark->Geometry = geometry;
    placemark->ObjectTypeData = data;
    try {
      loader.Load(placemark, Site);
      ADD_FAILURE() << problem;
    } catch (const std::invalid_argument& error) {
      EXPECT_STREQ(error.what(), problem);
    }
  }
}

}  // namespace
}  // namespace plom
