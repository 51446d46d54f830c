/*
 * Checks how server records become placemarks: split into parts, clipped to the area round the
 * load position, sorted by distance, cached and grouped in containers. The fixture builds geometry
 * from metre offsets, adds it to a stored response and lets a fake server return that response.
 * Some tests call a loading manager directly, passing the result of BeginLoad to GetPlacemarks,
 * and look at the parts. Others point the app settings to the fake server and render through a
 * placemarks manager, to follow scene objects through deletion and reload.
 */
#include "../../backend/tests/BackendRig.h"
#include "GpsUtils.h"
#include "PlacemarkMobileClicker.h"
#include "SceneRig.h"

namespace plom {
namespace {

// A position in metres east and north of the site, and its altitude.
struct SitePosition {
  double East, North;
  // Stays empty unless a test gives a height, so that the loader has to fall back to the height of
  // the record.
  std::optional<double> Altitude = {};
};

class PlacemarksLoadingTest : public SceneTest {
 protected:
  // Treats the ground as flat: a degree of latitude is 111,320 m, and a degree of longitude is
  // shorter by the cosine of the latitude. For example, 60 m north adds about 0.00054 degrees.
  // This is close enough for offsets of a few hundred metres that are compared in whole metres.
  PointGeometry PointAt(const SitePosition& sitePosition) const {
    constexpr double METRES_PER_DEGREE = 111'320;
    return {Site.Latitude + sitePosition.North / METRES_PER_DEGREE,
            Site.Longitude + sitePosition.East / (METRES_PER_DEGREE * std::cos(glm::radians(Site.Latitude))),
            sitePosition.Altitude};
  }
  template <class Shape>
  std::shared_ptr<Shape> CreateShape(std::initializer_list<SitePosition> positions) const {
    const auto shape = std::make_shared<Shape>();
    for (const SitePosition& sitePosition : positions) shape->Points.push_back(PointAt(sitePosition));
    return shape;
  }
  // Appends a record and replaces the server's answer with the whole list so far, so the records
  // of a test add up in call order. The geometry must not be null, as its type is read here.
  void AddRecordToResponse(const char* id, ObjectType type, const GeometryPtr& geometry, double altitude = 0) {
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Altitude = altitude;
    record->Id = id;
    record->ObjectType = type;
    record->Geometry = geometry;
    record->GeometryType = geometry->GeometryType;
    record->SceneLayer = LayerId;
    _response.PlacemarkBaseDataList.push_back(record);
    Backend.SetResponse(200, ToJson(_response));
  }
  // The parts lie 1, 2 and 3 m east of the site, which fixes their order by distance. Only the
  // first has its own height.
  GeometryPtr CreateThreePoints() const {
    const auto points = std::make_shared<MultiGeometry>();
    for (const SitePosition& sitePosition : {SitePosition{1, 0, 2.5}, SitePosition{2, 0}, SitePosition{3, 0}})
      points->Geometries.push_back(std::make_shared<PointGeometry>(PointAt(sitePosition)));
    return points;
  }

  const Guid LayerId = Guid::New();
  FakeServer Backend;

 private:
  PlacemarksSearchResult _response;
};

// The yard loses its repeated closing vertex, and its vertex order is reversed. The speck has just
// two vertices and gives no part. The loop leaves the loaded area and comes back, which makes two
// parts. The far line starts 150 m away, outside the area, and is dropped.
TEST_F(PlacemarksLoadingTest, SplitsAndClipsRecords) {
  AddRecordToResponse("yard", ObjectType::Area, CreateShape<PolygonGeometry>({{0, 0}, {0, 9}, {9, 9}, {0, 0}}));
  AddRecordToResponse("speck", ObjectType::Area, CreateShape<PolygonGeometry>({{0, 0}, {0, 9}}));
  AddRecordToResponse("loop", ObjectType::Line, CreateShape<LineGeometry>({{0, 0}, {200, 0}, {200, 50}, {0, 50}}));
  AddRecordToResponse("far", ObjectType::Line, CreateShape<LineGeometry>({{150, 0}, {200, 0}}));
  AddRecordToResponse("taps", ObjectType::Point, CreateThreePoints());
  PlacemarksLoadingManager loadingManager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto loadPartTexts = [&](const GeoCoordinate& location) {
    std::vector<std::string> partTexts;
    for (const PlacemarkPtr& part :
         Run<std::vector<PlacemarkPtr>>(
             loadingManager.GetPlacemarks(loadingManager.BeginLoad("a", "t", location), {LayerId}))
             .Result()) {
      std::string partText = part->Id;
      if (part->IsPoint()) partText += Format(" {0:F1}", *part->Altitude);
      std::vector<PointGeometry> points;
      if (part->IsLine()) points = part->GetLineGeometry().at(0)->Points;
      if (part->IsArea()) points = part->GetPoligonGeometries().at(0)->Points;
      for (const PointGeometry& point : points) {
        // Uses height 0 for both positions, so that altitudes do not affect the offsets.
        const Enu offsetFromSite =
            GpsUtils::GeodeticToEnu(point.Latitude, point.Longitude, 0, Site.Latitude, Site.Longitude, 0);
        partText += Format(" {0:F0},{1:F0}", offsetFromSite.East, offsetFromSite.North);
      }
      partTexts.push_back(partText);
    }
    return partTexts;
  };
  // The loop is cut at 119 m east both at 0 and at 50 m north, so the border is a straight edge. A
  // circle of that radius would cut the second side at about 108 m. The second part comes last
  // because its nearest point is 50 m away.
  const std::vector<std::string> expectedParts{"yard 9,9 0,9 0,0", "loop 0,0 119,0", "taps 2.5",  // sorted by distance
                                               "taps 0.0",         "taps 0.0",       "loop 119,50 0,50"};
  EXPECT_EQ(loadPartTexts(Site), expectedParts);
}

// A vertex without a height gets the record's height. The interpolation uses this height, too.
TEST_F(PlacemarksLoadingTest, InterpolatesHeightWherePipeIsClipped) {
  // The cut at 119 m is halfway along the pipe, so its height is 46 + (44 - 46) / 2 = 45. Both
  // ends of the flat line are at 44, so its cut must be at exactly 44.
  AddRecordToResponse("pipe", ObjectType::Line, CreateShape<LineGeometry>({{0, 0, 46}, {238, 0}}), 44);
  AddRecordToResponse("flat", ObjectType::Line, CreateShape<LineGeometry>({{0, 0}, {238, 0}}), 44);
  PlacemarksLoadingManager loadingManager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto parts =
      Run<std::vector<PlacemarkPtr>>(loadingManager.GetPlacemarks(loadingManager.BeginLoad("a", "t", Site), {LayerId}))
          .Result();
  ASSERT_EQ(parts.size(), 2u);
  // Both lines start at the site. The indices rely on parts at equal distance keeping the order of
  // the response.
  EXPECT_NEAR(*parts[0]->GetLineGeometry().at(0)->Points.back().Altitude, 45, 0.01);
  EXPECT_EQ(parts[1]->GetLineGeometry().at(0)->Points.back().Altitude, 44);
}

TEST_F(PlacemarksLoadingTest, LoadFailsIfGisIsUnavailable) {
  PlacemarksLoadingManager loadingManager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  const auto loadPlacemarks = [&] {
    return Run<std::vector<PlacemarkPtr>>(
        loadingManager.GetPlacemarks(loadingManager.BeginLoad("a", "t", Site), {LayerId}));
  };
  PlacemarksSearchResult unavailableResult;
  unavailableResult.Status = PlacemarksSearchStatus::GisUnavailable;
  // The HTTP status is a success, and only the body reports the failure. The loader must turn this
  // into a faulted task and not into an empty result.
  Backend.SetResponse(200, ToJson(unavailableResult));
  EXPECT_TRUE(loadPlacemarks().IsFaulted());
  // Replaces the failed answer with one that has records. The same manager must now ask the server
  // again, so the failure must not have been cached.
  AddRecordToResponse("taps", ObjectType::Point, CreateThreePoints());
  EXPECT_EQ(loadPlacemarks().Result().size(), 3u);
}

TEST_F(PlacemarksLoadingTest, ClearsCacheWhenTeamChanges) {
  AddRecordToResponse("taps", ObjectType::Point, CreateThreePoints());
  PlacemarksLoadingManager loadingManager(CompaniesApiClient(Backend.Url(), SessionProperties()), SessionProperties());
  // The steps build on each other, as they share one manager. Repeating a company and team needs
  // no request, while changing either of them needs exactly one.
  for (const auto& [company, team, expectedRequestCount] :
       {std::tuple{"a", "t", 1u}, {"a", "t", 0u}, {"a", "u", 1u}, {"b", "u", 1u}}) {
    const auto records = Run<std::vector<PlacemarkPtr>>(
                             loadingManager.GetPlacemarks(loadingManager.BeginLoad(company, team, Site), {LayerId}))
                             .Result();
    EXPECT_EQ(records.size(), 3u);
    EXPECT_EQ(Backend.TakeRequests().size(), expectedRequestCount) << company << "/" << team;
  }
}

TEST_F(PlacemarksLoadingTest, PartsOfRecordShareContainer) {
  AddRecordToResponse("taps", ObjectType::Unknown, CreateThreePoints());
  AppSettings::Instance().ReplaceBackendServer(Backend.Url());
  auto& placemarksManager = SceneObject::Create("Other")->Add<PlacemarksManager>();
  Rig.RunFrames();
  Run(placemarksManager.RenderPlacemarks(placemarksManager.BeginLoad("a", "t", Site), Site, {LayerId})).Wait();
  const auto tapPlacemarks = placemarksManager.GetAllPlacemasks();
  ASSERT_EQ(tapPlacemarks.size(), 3u);
  // This reference turns false once the object is destroyed, which the checks below use.
  const Ref<SceneObject> sharedContainer = tapPlacemarks[0]->PlacemarkContainer->Parent();
  EXPECT_EQ(sharedContainer->Name(), tapPlacemarks[0]->PlacemarkContainer->Name() + "_Container");
  EXPECT_EQ(sharedContainer->ChildCount(), 3u);
  EXPECT_EQ(placemarksManager.FindPlacemarkRef(
                *tapPlacemarks[1]->PlacemarkProjection->Get<PlacemarkMobileClicker>()->PlacemarkController),
            tapPlacemarks[1]);
  // The container must survive while one part is left, and go away with the last one.
  placemarksManager.DeletePlacemarks(std::span(tapPlacemarks).first(2));
  EXPECT_TRUE(sharedContainer);
  placemarksManager.DeletePlacemark(*tapPlacemarks[2]);
  EXPECT_FALSE(sharedContainer);
}

// Placemarks get a type when they are built, even if their records have none. After a reload, such records must still
// count as unchanged.
TEST_F(PlacemarksLoadingTest, KeepsPlacemarksWithoutTypeOnReload) {
  AddRecordToResponse("wire", ObjectType::Unknown, CreateShape<LineGeometry>({{0, 0}, {5, 0}}));
  AddRecordToResponse("post", ObjectType::Point, std::make_shared<PointGeometry>(PointAt({3, 0})));
  AppSettings::Instance().ReplaceBackendServer(Backend.Url());
  auto& placemarksManager = SceneObject::Create("Other")->Add<PlacemarksManager>();
  Rig.RunFrames();
  const auto loadEastOfSite = [&](double metresEast) {
    const PointGeometry location = PointAt({metresEast, 0});
    Run(placemarksManager.RenderPlacemarks(
            placemarksManager.BeginLoad("a", "t", {location.Latitude, location.Longitude}), Site, {LayerId}))
        .Wait();
    return placemarksManager.GetAllPlacemasks();
  };
  // The declarators run from left to right, so the first load is finished before the second one
  // starts. Moving 60 m keeps both records within the loaded area. The lists are compared by
  // reference, so placemarks that were built again would fail the check.
  const auto loadedPlacemarks = loadEastOfSite(0), reloadedPlacemarks = loadEastOfSite(60);
  EXPECT_EQ(loadedPlacemarks.size(), 2u);
  EXPECT_EQ(loadedPlacemarks, reloadedPlacemarks);
}

}  // namespace
}  // namespace plom
