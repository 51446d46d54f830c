#include "../../backend/tests/BackendRig.h"
#include "GpsUtils.h"
#include "PlacemarkMobileClicker.h"
#include "SceneRig.h"

namespace plom {
namespace {

// A position in metres east and north of the site, and its altitude.
struct SitePosition {
  double East, North;
  std::optional<double> Altitude = {};
};

class PlacemarksLoadingTest : public SceneTest {
 protected:
  PointGeometry PointAt(const SitePosition& location) const {
    constexpr double METRES_PER_DEGREE = 111'320;
    return {Site.Latitude + location.North / METRES_PER_DEGREE,
            Site.Longitude + location.East / (METRES_PER_DEGREE * std::cos(glm::radians(Site.Latitude))),
            location.Altitude};
  }
  template <class Shape>
  std::shared_ptr<Shape> CreateShape(std::initializer_list<SitePosition> positions) const {
    const auto shape = std::make_shared<Shape>();
    for (const SitePosition& location : positions) shape->Points.push_back(PointAt(location));
    return shape;
  }
  void AddToResponse(const char* id, ObjectType type, const GeometryPtr& geometry, double altitude = 0) {
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Altitude = altitude;
    record->Id = id;
    record->ObjectType = type;
    record->Geometry = geometry;
    record->GeometryType = geometry->GeometryType;
    record->SceneLayer = Layer;
    _response.PlacemarkBaseDataList.push_back(record);
    Backend.SetResponse(200, ToJson(_response));
  }
  GeometryPtr ThreePoints() const {
    const auto points = std::make_shared<MultiGeometry>();
    for (const SitePosition& location : {SitePosition{1, 0, 2.5}, SitePosition{2, 0}, SitePosition{3, 0}})
      points->Geometries.push_back(std::make_shared<PointGeometry>(PointAt(location)));
    return points;
  }

  const Guid Layer = Guid::New();
  FakeServer Backend;

 private:
  PlacemarksSearchResult _response;
};

TEST_F(PlacemarksLoadingTest, SplitsAndClipsRecords) {
  AddToResponse("yard", ObjectType::Area, CreateShape<PolygonGeometry>({{0, 0}, {0, 9}, {9, 9}, {0, 0}}));
  AddToResponse("speck", ObjectType::Area, CreateShape<PolygonGeometry>({{0, 0}, {0, 9}}));
  AddToResponse("loop", ObjectType::Line, CreateShape<LineGeometry>({{0, 0}, {200, 0}, {200, 50}, {0, 50}}));
  AddToResponse("far", ObjectType::Line, CreateShape<LineGeometry>({{150, 0}, {200, 0}}));
  AddToResponse("taps", ObjectType::Point, ThreePoints());
  PlacemarksLoadingManager manager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto load = [&](const GeoCoordinate& location) {
    std::vector<std::string> parts;
    for (const PlacemarkPtr& part :
         Run<std::vector<PlacemarkPtr>>(manager.GetPlacemarks(manager.BeginLoad("a", "t", location), {Layer}))
             .Result()) {
      std::string text = part->Id;
      if (part->IsPoint()) text += Format(" {0:F1}", *part->Altitude);
      std::vector<PointGeometry> points;
      if (part->IsLine()) points = part->GetLineGeometry().at(0)->Points;
      if (part->IsArea()) points = part->GetPoligonGeometries().at(0)->Points;
      for (const PointGeometry& point : points) {
        const Enu offset =
            GpsUtils::GeodeticToEnu(point.Latitude, point.Longitude, 0, Site.Latitude, Site.Longitude, 0);
        text += Format(" {0:F0},{1:F0}", offset.East, offset.North);
      }
      parts.push_back(text);
    }
    return parts;
  };
  const std::vector<std::string> expected{"yard 9,9 0,9 0,0", "loop 0,0 119,0", "taps 2.5",  // sorted by distance
                                          "taps 0.0",         "taps 0.0",       "loop 119,50 0,50"};
  EXPECT_EQ(load(Site), expected);
}

// A vertex without a height has that of its record. This height is also used for the interpolation.
TEST_F(PlacemarksLoadingTest, InterpolatesHeightWherePipeIsClipped) {
  AddToResponse("pipe", ObjectType::Line, CreateShape<LineGeometry>({{0, 0, 46}, {238, 0}}), 44);
  AddToResponse("flat", ObjectType::Line, CreateShape<LineGeometry>({{0, 0}, {238, 0}}), 44);
  PlacemarksLoadingManager manager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto parts =
      Run<std::vector<PlacemarkPtr>>(manager.GetPlacemarks(manager.BeginLoad("a", "t", Site), {Layer})).Result();
  ASSERT_EQ(parts.size(), 2u);
  EXPECT_NEAR(*parts[0]->GetLineGeometry().at(0)->Points.back().Altitude, 45, 0.01);
  EXPECT_EQ(parts[1]->GetLineGeometry().at(0)->Points.back().Altitude, 44);
}

TEST_F(PlacemarksLoadingTest, FailsIfGisIsUnavailable) {
  PlacemarksLoadingManager manager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto load = [&] {
    return Run<std::vector<PlacemarkPtr>>(manager.GetPlacemarks(manager.BeginLoad("a", "t", Site), {Layer}));
  };
  PlacemarksSearchResult unavailable;
  unavailable.Status = PlacemarksSearchStatus::GisUnavailable;
  Backend.SetResponse(200, ToJson(unavailable));
  EXPECT_TRUE(load().IsFaulted());
  AddToResponse("taps", ObjectType::Point, ThreePoints());
  EXPECT_EQ(load().Result().size(), 3u);
}

TEST_F(PlacemarksLoadingTest, ClearsCacheWhenTeamChanges) {
  AddToResponse("taps", ObjectType::Point, ThreePoints());
  PlacemarksLoadingManager manager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  for (const auto& [company, team, requests] :
       {std::tuple{"a", "t", 1u}, {"a", "t", 0u}, {"a", "u", 1u}, {"b", "u", 1u}}) {
    const auto records =
        Run<std::vector<PlacemarkPtr>>(manager.GetPlacemarks(manager.BeginLoad(company, team, Site), {Layer})).Result();
    EXPECT_EQ(records.size(), 3u);
    EXPECT_EQ(Backend.TakeRequests().size(), requests) << company << "/" << team;
  }
}

TEST_F(PlacemarksLoadingTest, PartsOfRecordShareContainer) {
  AddToResponse("taps", ObjectType::Unknown, ThreePoints());
  AppSettings::Instance().ReplaceBackendServer(Backend.Url());
  auto& manager = SceneObject::Create("Other")->Add<PlacemarksManager>();
  Rig.RunFrames();
  Run(manager.RenderPlacemarks(manager.BeginLoad("a", "t", Site), Site, {Layer})).Wait();
  const auto taps = manager.GetAllPlacemasks();
  ASSERT_EQ(taps.size(), 3u);
  const Ref<SceneObject> container = taps[0]->PlacemarkContainer->Parent();
  EXPECT_EQ(container->Name(), taps[0]->PlacemarkContainer->Name() + "_Container");
  EXPECT_EQ(container->ChildCount(), 3u);
  EXPECT_EQ(manager.FindPlacemarkRef(*taps[1]->PlacemarkProjection->Get<PlacemarkMobileClicker>()->PlacemarkController),
            taps[1]);
  manager.DeletePlacemarks(std::span(taps).first(2));
  EXPECT_TRUE(container);
  manager.DeletePlacemark(*taps[2]);
  EXPECT_FALSE(container);
}

// The loader sets the missing type. This must not make the record different from the same one in the next response.
TEST_F(PlacemarksLoadingTest, KeepsPlacemarksWithoutTypeOnReload) {
  AddToResponse("wire", ObjectType::Unknown, CreateShape<LineGeometry>({{0, 0}, {5, 0}}));
  AddToResponse("post", ObjectType::Point, std::make_shared<PointGeometry>(PointAt({3, 0})));
  AppSettings::Instance().ReplaceBackendServer(Backend.Url());
  auto& manager = SceneObject::Create("Other")->Add<PlacemarksManager>();
  Rig.RunFrames();
  const auto load = [&](double east) {
    const PointGeometry location = PointAt({east, 0});
    Run(manager.RenderPlacemarks(manager.BeginLoad("a", "t", {location.Latitude, location.Longitude}), Site, {Layer}))
        .Wait();
    return manager.GetAllPlacemasks();
  };
  const auto first = load(0), second = load(60);
  EXPECT_EQ(first.size(), 2u);
  EXPECT_EQ(first, second);
}

}  // namespace
}  // namespace plom
