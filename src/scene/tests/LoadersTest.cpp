/*
 * Checks how records become objects in the scene: their height, position, colour, label and the
 * fallback if a record is faulty. Many tests load the demo site, copy one of its records, change a
 * detail, add the copy through Placemarks and measure the result some frames later. Others call a
 * loader directly, to see its parts or its exception. Where the ground is drawn flat, it lies at
 * -USER_HEIGHT, so an object 1 m deep is expected at -1 - USER_HEIGHT. Where the relief is shown,
 * heights are compared with the landscape's surface instead. Records are shared by pointer, so
 * they are copied before they are changed.
 */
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
  int relativeHeightCount = 0, absoluteHeightCount = 0;
  for (const PlacemarkRefPtr& placemark : Placemarks->GetAllPlacemasks()) {
    // The cast gives null for records of another kind and for those without type data. The next
    // check skips them, and also points without a recorded height.
    const auto* pointData =
        dynamic_cast<const ObjectPointDataViewModel*>(placemark->PlacemarkViewModel->ObjectTypeData.get());
    if (!pointData || pointData->BoundingBoxHeight.value_or(0) <= 0) continue;
    EXPECT_FALSE(placemark->IsUnderground()) << placemark->PlacemarkViewModel->Title;
    ++(placemark->IsAbsoluteElevation ? absoluteHeightCount : relativeHeightCount);
  }
  // Without these minimum counts, the test would also pass if the loop had skipped every record.
  // Both kinds of height have to occur.
  EXPECT_GT(relativeHeightCount, 50);
  EXPECT_GT(absoluteHeightCount, 5);
}

// The records have positions, but no shapes. The layer of "Unsorted record 4" has heights above the ellipsoid.
TEST_F(SceneTest, PointsUseTheirOwnHeight) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  const struct {
    const char* Title;
    // The depth is in metres below the surface that is shown, so a positive value lies
    // underground.
    float Depth, HeadingDegrees;
  } cases[]{{"Unsorted record 4", 0, 0}, {"Survey mark 5", 0, 0}, {"Lateral 9", 2, 35}};
  for (const auto& [title, expectedDepth, expectedHeading] : cases) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    ASSERT_TRUE(placemark);
    const Vector3 position = placemark->Placemark().Position();
    EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint(position).y - position.y, expectedDepth, 0.03f);
    EXPECT_NEAR(placemark->Placemark().Euler().y, expectedHeading, 0.01f);
  }
}

// The scene's origin may get an altitude from a receiver. This must not change the height of objects that are added.
TEST_F(SceneTest, NewObjectsIgnoreAltitudeOfOrigin) {
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  // A line keeps its place in its vertices, so its first vertex is measured. Other objects are
  // measured at their own origin.
  const auto heightOf = [&](const PlacemarkRefPtr& placemark) {
    const auto* lineRenderer = placemark->Placemark().Get<VertexRenderer>();
    return placemark->Placemark().ToWorld(lineRenderer ? lineRenderer->Vertices().front() : Vector3(0)).y;
  };
  for (const char* title : {"Water main", "Gas main", "Manhole 5", "Hydrant 4"}) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    ASSERT_TRUE(placemark);
    const float originalHeight = heightOf(placemark);
    // The same record is added once more, now with an origin at an altitude of 45 m. If that
    // altitude leaked into the placement, the heights would differ by metres, not by less than 1
    // mm.
    const PlacemarkRefPtr addedPlacemark =
        Placemarks->AddPlacemark(placemark->PlacemarkViewModel, GeoCoordinate(Site.Latitude, Site.Longitude, 45));
    Rig.RunFrames(2);
    EXPECT_NEAR(heightOf(addedPlacemark), originalHeight, 1e-3f);
  }
}

// The user, records and models with the same latitude and longitude have the same horizontal position in the scene,
// whatever their altitude is.
TEST_F(SceneTest, AltitudeDoesNotChangeHorizontalPosition) {
  constexpr double ALTITUDE = 2000, CENTIMETRE = 0.01;  // metres
  // 0.01 degrees of latitude are about 1.1 km. The vertical there is tilted by 0.01 degrees
  // against that of the site, which shifts a point at a height of 2000 m sideways by about 0.35 m.
  // A tolerance of 1 cm reveals this.
  const GeoCoordinate coordinate(Site.Latitude + 0.01, Site.Longitude - 0.02);
  // Compares the horizontal position without the altitude, and then the altitude by itself, so a
  // failure shows which of the two is wrong.
  const auto expectAtCoordinate = [&](const SceneObject& object, const Vector3& localPoint) {
    const Vector3 worldPoint = object.ToWorld(localPoint);
    EXPECT_LT(GeoCoordinate::Distance(LocationManager->GetLocation(worldPoint).IgnoreAltitude(), coordinate),
              CENTIMETRE);
    EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint(worldPoint, 0), ALTITUDE, CENTIMETRE);
  };
  // With a turned and shifted root, local and world coordinates differ, so mixing them up would be
  // noticed.
  Scene->RotateSceneRoot(35);
  Scene->TranslateSceneRoot(Vector3(2, 0, 3), true);

  auto record = std::make_shared<PlacemarkBaseDataViewModel>();
  const auto lineGeometry = std::make_shared<LineGeometry>();
  // The second point only gives the line a length. The first one is measured.
  lineGeometry->Points = {{coordinate.Latitude, coordinate.Longitude, ALTITUDE},
                          {coordinate.Latitude, coordinate.Longitude + 0.0001, ALTITUDE}};
  record->Id = "17";
  record->Geometry = lineGeometry;
  record->GeometryType = GeometryType::Line;
  record->AltitudeMode = AltitudeMode::Absolute;
  const LoadedPlacemarkParts parts = UnknownLoader(*Scene).Load(record, Site, true);
  // The loader is called directly, so the test attaches the container itself. Its local placement
  // is kept, so that the rotation and the shift of the root apply to it.
  parts.PlacemarkContainer->SetParent(&Scene->GetEllipsoidalPlacemarksContainer(), Keep::LocalPlacement);
  Rig.RunFrames(2);
  const auto& lineRenderer = *parts.PlacemarkContainer->GetInChildren<VertexRenderer>();
  expectAtCoordinate(lineRenderer.Object(), lineRenderer.Vertices().front());

  BimNodeViewModel node;
  node.Origin = {coordinate.Latitude, coordinate.Longitude, ALTITUDE};
  node.AltitudeMode = AltitudeMode::Absolute;
  const auto model = CreateNodeContainer(node, *Scene, *LocationManager, true);
  Rig.RunFrames(2);
  expectAtCoordinate(*model, Vector3(0));
}

// At a distance of 2 km, the curvature of the Earth lowers the surface by 31 cm.
TEST_F(SceneTest, EarthCurvatureDoesNotLowerLinesAndAreas) {
  const auto createRecord = [&](GeometryPtr geometry, ObjectTypeDataPtr data) {
    auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = "17";
    // The type has to be read before the next line moves the geometry away.
    record->GeometryType = geometry->GeometryType;
    record->Geometry = std::move(geometry);
    record->ObjectTypeData = std::move(data);
    return record;
  };
  // 0.018 degrees of latitude are about 2 km. The altitude of -1 is a depth below the ground, so
  // the vertices belong at -1 - USER_HEIGHT in spite of the distance.
  const std::vector<PointGeometry> vertices{{Site.Latitude + 0.018, Site.Longitude, -1},
                                            {Site.Latitude + 0.018, Site.Longitude + 0.0001, -1},
                                            {Site.Latitude + 0.0181, Site.Longitude, -1}};
  const auto lineGeometry = std::make_shared<LineGeometry>();
  const auto polygon = std::make_shared<PolygonGeometry>();
  lineGeometry->Points = polygon->Points = vertices;
  UnknownLoader loader(*Scene);
  const auto areaRecord = createRecord(polygon, nullptr);
  // Loads the area twice, because the first load changes the type in its record.
  for (const PlacemarkPtr& record : {createRecord(lineGeometry, nullptr), areaRecord, areaRecord}) {
    const LoadedPlacemarkParts parts = loader.Load(record, Site, true);
    Rig.RunFrames(2);
    const auto& shapeRenderer = *parts.PlacemarkContainer->GetInChildren<VertexRenderer>();
    EXPECT_NEAR(shapeRenderer.Vertices().front().y, -1 - USER_HEIGHT, 1e-3f);
    EXPECT_TRUE(parts.PlacemarkContainer->Get<PlacemarkInformationHelper>()->IsUnderground);
    // The projection lies on the ground itself, 1 m above the shape.
    EXPECT_NEAR(parts.Projection->Get<VertexRenderer>()->Vertices().front().y, -USER_HEIGHT, 0.1f);
    // This compares pointers, so it holds for both loads of the area. The changed type must not
    // cost the second load its half-transparent fill.
    if (record == areaRecord) {
      EXPECT_EQ(shapeRenderer.Object().Get<MeshRenderer>()->SharedMaterial()->MainColour().A, 0.5f);
    }
  }
}

// On this street of the demo site, the records have errors that also occur in the records of real companies.
TEST_F(SceneTest, ShowsRecordsThatContainErrors) {
  SceneLoadRequest request = LoadRequestAtSite();
  // 300 m to the south and 380 m to the east.
  const GeoCoordinate degreesFromSite = GpsUtils::ConvertMetersToGeodetic(-300, 380, 0, Site.Latitude);
  request.StartLocation = {Site.Latitude + degreesFromSite.Latitude, Site.Longitude + degreesFromSite.Longitude};
  // The origin has to match the start of the request before the load begins, as the records are
  // placed relative to it.
  LocationManager->UpdateOriginLocation(request.StartLocation);
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result());
  Rig.RunFrames(2);
  EXPECT_EQ(PlacemarkCount(), 11u);  // all records except an invalid one

  const Colour gasColour = HexToColor("#FDD835");
  const auto colourOf = [](const SceneObject& object) {
    return object.Get<MeshRenderer>()->SharedMaterial()->MainColour();
  };
  const PlacemarkRefPtr paleMain = Find("Pale main"), paleZone = Find("Pale zone"), oldChamber = Find("Old chamber");
  // All three are dereferenced below, so the test stops here if one is missing.
  ASSERT_TRUE(paleMain && paleZone && oldChamber);
  EXPECT_EQ(colourOf(paleMain->Placemark()), gasColour);
  EXPECT_EQ(colourOf(*paleMain->PlacemarkProjection), gasColour);
  EXPECT_EQ(colourOf(paleZone->Placemark()), TRANSPARENT);  // the zone is transparent, or it would hide the main
  EXPECT_EQ(colourOf(*paleZone->PlacemarkProjection), gasColour);

  const Bounds bounds = GetObjectBounds(oldChamber->Placemark());
  // The lowest point of the chamber is compared with the surface above its centre, because the
  // relief is shown and the ground has no single height.
  EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint(bounds.Centre()).y - bounds.Minimum.y, 1.5, 0.03);
}

// After an edit, the scene adds only the edited record again, with the heights from the server. A height of 9999 means
// that the height is unknown.
TEST_F(SceneTest, AddedPlacemarkIgnoresInvalidHeight) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
  // The copied record still shares its geometry with the original. Without a second copy, the
  // invalid height would be written into the loaded main too.
  const auto lineGeometry = std::make_shared<LineGeometry>(*record->GetLineGeometry().at(0));
  lineGeometry->Points[1].Altitude = 9999;
  record->Geometry = lineGeometry;
  const PlacemarkRefPtr pipe = Placemarks->AddPlacemark(record, Site);
  Rig.RunFrames(2);
  const Bounds bounds = GetObjectBounds(pipe->Placemark());
  // Even the highest point of the pipe has to be below the ground. A vertex drawn at 9999 m would
  // lift this maximum far above it.
  EXPECT_LT(bounds.Maximum.y, -USER_HEIGHT);
  // The loader may replace the height for drawing, but it must not change the record, which others
  // share.
  EXPECT_EQ(lineGeometry->Points[1].Altitude, 9999);
}

// Some records have a height relative to the ground, although they say that it is absolute. The loader must recognise
// both kinds of height, also on a hill that is drawn flat.
TEST_F(SceneTest, CorrectsWrongHeightModeOfManhole) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Manhole 5")->PlacemarkViewModel);
  const DemoSite demoSite(DemoSite::DemoDescriptionPath());
  const SitePoint pointUphill{1.5, 70};
  const GeoCoordinate manholeLocation = demoSite.ToGeoCoordinate(pointUphill);
  // Both values describe a floor 1.5 m below the ground. The first is relative to the ground and
  // the second is above the ellipsoid, though the record calls both absolute. So the expected
  // result is the same.
  for (const double recordedHeight : {-1.5, demoSite.EllipsoidalHeight(pointUphill) - 1.5}) {
    record->AltitudeMode = AltitudeMode::Absolute;
    record->Geometry =
        std::make_shared<PointGeometry>(manholeLocation.Latitude, manholeLocation.Longitude, recordedHeight);
    const PlacemarkRefPtr manhole = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    EXPECT_NEAR(GetObjectBounds(manhole->Placemark()).Minimum.y, -USER_HEIGHT - 1.5, 0.03) << recordedHeight;
  }
}

// The recorded height of a manhole is that of its cover or that of its floor. It may also be missing, and is 0 then.
TEST_F(SceneTest, ManholesDoNotStickOutOfStreet) {
  ASSERT_TRUE(Load());
  // The shaft is 1.5 m high. At 0.03 the height is taken for that of its cover, so the floor is at
  // 0.03 - 1.5 = -1.47. At -2 it is taken for that of its floor, so the cover is at -2 + 1.5 =
  // -0.5. "Manhole 5" is expected in the same place for 0 and 0.03.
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
  for (const auto& [title, altitude, lowestHeight, highestHeight] : cases) {
    SCOPED_TRACE(Format("{0} {1}", title, altitude));
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find(title)->PlacemarkViewModel);
    if (const auto* data = dynamic_cast<const ObjectPointDataViewModel*>(record->ObjectTypeData.get())) {
      // The type data is shared with the loaded record, so the height is removed from a copy.
      // Otherwise, the recorded height of the box could decide the result.
      const auto dataWithoutHeight = std::make_shared<ObjectPointDataViewModel>(*data);
      dataWithoutHeight->BoundingBoxHeight.reset();
      record->ObjectTypeData = dataWithoutHeight;
    }
    record->Id = "manhole";
    // Leaves the altitude in the geometry as the only height that differs between the cases.
    record->Altitude = 0;
    record->Geometry = std::make_shared<PointGeometry>(Site.Latitude, Site.Longitude, altitude);
    const PlacemarkRefPtr manhole = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    const Bounds bounds = GetObjectBounds(manhole->Placemark());
    // The ground is at -USER_HEIGHT, so adding USER_HEIGHT turns world heights into heights above
    // the ground.
    EXPECT_NEAR(bounds.Minimum.y + USER_HEIGHT, lowestHeight, 0.01);
    EXPECT_NEAR(bounds.Maximum.y + USER_HEIGHT, highestHeight, 0.01);
  }
}

TEST_F(SceneTest, ShowsPlaceholderIfLoaderFails) {
  ASSERT_TRUE(Load());
  ASSERT_TRUE(Find("Substation 1"));  // a placeholder: no loader supports 3D models
  EXPECT_GT(Rig.LogCount("default loader will be used"), 0);
  const auto pipeRecord = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
  // PipeObjectLoader throws if a record has no pipe data, as InvalidPipesThrowWithReason shows.
  // This forces the fallback for a record that would otherwise load.
  pipeRecord->ObjectTypeData = nullptr;
  pipeRecord->Latitude = Site.Latitude;
  pipeRecord->Longitude = Site.Longitude;
  for (const bool isHighlighted : {false, true}) {
    Placemarks->HighlightsPlaceholders = isHighlighted;
    const PlacemarkRefPtr placeholder = Placemarks->AddPlacemark(pipeRecord, Site);
    ASSERT_TRUE(placeholder);
    const Colour colour =
        placeholder->PlacemarkContainer->GetInChildren<Renderer>(true)->SharedMaterial()->MainColour();
    // Comparing the two truth values checks both directions: the placeholder is opaque red when
    // highlighting is on, and has another colour when it is off.
    EXPECT_EQ(colour == (Colour{1, 0, 0, 1}), isHighlighted);
  }
}

// In some records, all vertices have the same position.
TEST_F(SceneTest, LinesAndAreasWithoutExtentGetLabels) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  const auto lineGeometry = std::make_shared<LineGeometry>();
  const auto polygon = std::make_shared<PolygonGeometry>();
  // Three equal points give a line without length and an area without size. Dividing by either
  // would yield NaN.
  lineGeometry->Points = polygon->Points = std::vector(3, PointGeometry(Site.Latitude, Site.Longitude, -1));
  for (const GeometryPtr& geometry : {GeometryPtr(lineGeometry), GeometryPtr(polygon)}) {
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = "17";
    record->GeometryType = geometry->GeometryType;
    record->Geometry = geometry;
    record->LabelConfiguration = {LabelMarkerViewModel::Pin, true, true};
    const PlacemarkRefPtr placemark = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(2);
    const auto labels = placemark->PlacemarkContainer->GetAllInChildren<AbstractLabelController>();
    // Without a label, the loop below would check nothing.
    ASSERT_FALSE(labels.empty());
    // The points are at the site, so a label belongs at x = 0. The comparison also fails for NaN,
    // because NaN is not within any tolerance.
    for (const auto* label : labels) EXPECT_NEAR(label->Object().Position().x, 0, 1e-3f);
  }
}

TEST_F(SceneTest, ShowsLabelWithUnknownMarkerType) {
  ASSERT_TRUE(Load());
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Flood zone")->PlacemarkViewModel);
  // The number is cast because no named marker is meant here. A label of some kind must still
  // appear.
  record->LabelConfiguration = {static_cast<LabelMarkerViewModel>(9), true, true};
  const PlacemarkRefPtr area = Placemarks->AddPlacemark(record, Site);
  ASSERT_TRUE(area);
  EXPECT_TRUE(area->PlacemarkContainer->GetInChildren<AbstractLabelController>());
}

// If an outline crosses itself many times, the outline is drawn, but not the area inside it.
TEST_F(SceneTest, ShowsOnlyOutlineOfSelfIntersectingArea) {
  ASSERT_TRUE(Load());
  const auto polygon = std::make_shared<PolygonGeometry>();
  // The remainders scatter the points in a fixed order, so each run gets the same outline. For i =
  // 1 they are 940 and 802, which gives offsets of 0.000094 and 0.0000802 degrees. All points stay
  // within about 11 m. The largest product, 2999 * 104729, still fits into an int of 32 bits.
  for (int i = 0; i < 3000; ++i)
    polygon->Points.emplace_back(Site.Latitude + i * 7919 % 997 * 1e-7, Site.Longitude + i * 104729 % 1009 * 1e-7);
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Flood zone")->PlacemarkViewModel);
  record->Geometry = polygon;
  const PlacemarkRefPtr area = Placemarks->AddPlacemark(record, Site);
  const auto& outline = *area->PlacemarkProjection->Get<VertexRenderer>();
  // The shapes are not built at once, so the test waits for both. Before that, the missing area
  // would prove nothing.
  ASSERT_TRUE(Rig.RunUntil([&] { return outline.IsBuilt() && area->Placemark().Get<VertexRenderer>()->IsBuilt(); }));
  Rig.RunFrames(2);
  RayHit hit;
  // A ray straight down through the outline would hit the area if it had been filled.
  EXPECT_FALSE(CastRay(*area->Placemark().Get<MeshCollider>(), {{0.1f, 5, 0.1f}, -UP}, 100, hit));
  // The points spread over about 11 m in each direction, so a size of 50 m or more would mean that
  // a vertex was placed far outside.
  EXPECT_LT(glm::length(GetObjectBounds(*area->PlacemarkContainer).Size()), 50);
}

TEST_F(SceneTest, InvalidAreaThrowsWithReason) {
  PlacemarkBaseDataViewModel record;
  record.Id = "17";
  record.ObjectType = ObjectType::Area;
  record.GeometryType = GeometryType::Polygon;
  const auto polygon = std::make_shared<PolygonGeometry>();
  // One point fewer than an area needs. The message has to contain this count.
  polygon->Points.resize(2);
  record.Geometry = polygon;
  try {
    AreaLoader(*Scene).Load(std::make_shared<PlacemarkBaseDataViewModel>(record), Site);
    // This line is reached only if no exception was thrown. An exception of another type is not
    // caught here and fails the test as well.
    ADD_FAILURE();
  } catch (const std::invalid_argument& error) {
    EXPECT_STREQ(error.what(),
                 "Invalid geometry of the area placemarkViewModel with id 17, area should have at least 3 points, it "
                 "has 2");
  }
}

TEST_F(SceneTest, InvalidPipesThrowWithReason) {
  PipeObjectLoader loader(*Scene);
  // All points of the line are at the site, because only their number matters for these checks.
  const auto createLine = [&](int pointCount) {
    auto geometry = std::make_shared<LineGeometry>();
    geometry->Points.resize(static_cast<std::size_t>(pointCount), PointGeometry(Site.Latitude, Site.Longitude));
    return geometry;
  };
  // The parts may include null, which one of the cases below uses.
  const auto createMultiGeometry = [](std::vector<GeometryPtr> parts) {
    auto geometry = std::make_shared<MultiGeometry>();
    geometry->Geometries = std::move(parts);
    return geometry;
  };
  const auto pipeData = std::make_shared<PipeLineDataViewModel>();
  // Each case breaks one requirement and meets the others, so the message shows which check has
  // failed. A null part does not count as a line, so that case reports 0. A single line inside a
  // multigeometry passes the count, but is rejected later with a message of its own.
  const struct {
    plom::ObjectType Type;
    GeometryPtr Geometry;
    ObjectTypeDataPtr Data;
    const char* ExpectedError;
  } cases[]{
      {ObjectType::Point, createLine(2), pipeData,
       "Can't load domain with id 17 and type Point, since loader is for type Line"},
      {ObjectType::Line, nullptr, pipeData,
       "Invalid geometry of the placemarkViewModel with id 17, required geometry type is MultiGeometry or Line"},
      {ObjectType::Line, createLine(1), pipeData,
       "Invalid geometry of the tube placemarkViewModel with id 17, line should have at least 2 points, it has 1"},
      {ObjectType::Line, createMultiGeometry({createLine(2), createLine(2)}), pipeData,
       "Invalid geometry of the tube placemarkViewModel with id 17, multigeometry should have 1 line, it has 2"},
      {ObjectType::Line, createMultiGeometry({nullptr}), pipeData,
       "Invalid geometry of the tube placemarkViewModel with id 17, multigeometry should have 1 line, it has 0"},
      {ObjectType::Line, createMultiGeometry({createLine(2)}), pipeData, "Invalid geometry for the pipe."},
      {ObjectType::Line, createLine(2), nullptr,
       "Object type data should be 'PipeDataViewModel' configuration for placemark '17'"}};
  for (const auto& [objectType, geometry, objectTypeData, expectedError] : cases) {
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = "17";
    record->ObjectType = objectType;
    // A null geometry has no type to copy. Declaring the record as a line lets the loader reach
    // the check for the geometry itself.
    record->GeometryType = geometry ? geometry->GeometryType : GeometryType::Line;
    record->Geometry = geometry;
    record->ObjectTypeData = objectTypeData;
    try {
      loader.Load(record, Site);
      // The expected message is printed, since nothing else would tell which case failed to throw.
      ADD_FAILURE() << expectedError;
    } catch (const std::invalid_argument& error) {
      EXPECT_STREQ(error.what(), expectedError);
    }
  }
}

}  // namespace
}  // namespace plom
