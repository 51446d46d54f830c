#include "DemoServer.h"

#include <gtest/gtest.h>
#include <httplib.h>

#include "DemoSite.h"
#include "Files.h"
#include "Identity.h"
#include "Image.h"
#include "PlacemarkSearch.h"
#include "Places.h"
#include "Tags.h"
#include "Templates.h"
#include "TemporaryFolder.h"

namespace plom {
namespace {

class DemoServerTest : public ::testing::Test {
 protected:
  DemoServerTest() { SignIn("demo"); }

  void SignIn(const std::string& token) {
    _headers = {{"DranokSessionId", "1"}};
    const auto response = Post("/api/identity/signindevice", R"({"Token":")" + token + "\"}");
    ASSERT_EQ(response->status, 200);
    _headers.emplace("Authorization", "bearer " + FromJson<IdentityViewModel>(response->body).AccessToken);
  }
  httplib::Result Get(const std::string& target) {
    httplib::Client client(Server.Url());
    client.set_read_timeout(60);  // drawing a tile takes long on a busy machine
    return client.Get(target, _headers);
  }
  httplib::Result Post(const std::string& target, const std::string& body) {
    return httplib::Client(Server.Url()).Post(target, _headers, body, "application/json");
  }
  std::vector<std::shared_ptr<PlacemarkFullDataViewModel>> FindPlacemarks(const std::string& team, int radius) {
    const auto response =
        Post("/api/companies/acme/teams/" + team + "/placemarks/inradius",
             R"({"Latitude":51.5007,"Longitude":-0.1246,"Size":0,"RadiusInMeters":)" + std::to_string(radius) + "}");
    return FromJson<PlacemarksSearchResult>(response->body).PlacemarkFullDataList;
  }

  const TemporaryFolder Folder;
  const std::filesystem::path RequestLogPath = Folder / "requests.txt";
  DemoServer Server{{.RequestLogPath = RequestLogPath}};

 private:
  httplib::Headers _headers;
};

// Also checks how searches limit the distance and the number of placemarks.
TEST_F(DemoServerTest, TeamsSeeOnlyTheirLayers) {
  const auto northPlacemarks = FindPlacemarks("north", 150);
  EXPECT_NEAR(static_cast<double>(northPlacemarks.size()), 300, 30);
  EXPECT_LT(FindPlacemarks("north", 10).size(), northPlacemarks.size() / 2);
  const auto response =
      Post("/api/companies/acme/teams/north/placemarks/inbbox",
           R"({"MinLatitude":51,"MinLongitude":-1,"MaxLatitude":52,"MaxLongitude":1,"Size":1,"Count":50,)"
           R"("DisplayAtCalibration":true})");
  const auto foundPlacemarks = FromJson<PlacemarksSearchResult>(response->body).PlacemarkBaseDataList;
  EXPECT_EQ(foundPlacemarks.size() + foundPlacemarks.SkippedIds.size(), 50u);
  for (const PlacemarkPtr& placemark : foundPlacemarks)
    EXPECT_TRUE(placemark->Subtype == "Pipe" || placemark->Subtype == "Manhole");
  EXPECT_EQ(Get("/api/companies/acme/teams/south/tags/inradius?latitude=51.5&longitude=-0.12&radiusInMeters=9")->status,
            403);

  SignIn("teams");
  const auto southPlacemarks = FindPlacemarks("south", 150);
  EXPECT_FALSE(southPlacemarks.empty());
  for (const auto& placemark : southPlacemarks) EXPECT_NE(placemark->DataSourceSlug, "gas");
  const auto templates = FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
      Get("/companies/acme/teams/south/placemarktemplates")->body);
  EXPECT_FALSE(templates.empty());
  for (const auto& creationTemplate : templates) {
    EXPECT_NE(creationTemplate.DataSourceSlug, "gas");
    EXPECT_NO_THROW(DecodeImage(FromBase64(creationTemplate.Template->GISSymbol)));
  }
  const std::string nearbyQuery = "?latitude=51.5007&longitude=-0.1246&radiusInMeters=100";
  const auto tagsOf = [&](const std::string& team) {
    return FromJson<std::vector<TagViewModel>>(
        Get("/api/companies/acme/teams/" + team + "/tags/inradius" + nearbyQuery)->body);
  };
  EXPECT_TRUE(tagsOf("south").empty());
  const auto tags = tagsOf("north");
  ASSERT_EQ(tags.size(), 4u);
  EXPECT_LT(tags.front().GeoLocation.Altitude, 2);  // metres above the terrain, not above the ellipsoid
  const auto modelNodesInLayers = [&](const std::string& layers) {
    return Get("/api/bim/acme/teams/north/sources/models/nodes" + nearbyQuery + layers)->body;
  };
  EXPECT_NE(modelNodesInLayers(""), "[]");
  EXPECT_EQ(modelNodesInLayers("&sceneLayers=" + Guid::New().Text()), "[]");
  const std::string waterLayerId = southPlacemarks.front()->SceneLayer.Text();
  EXPECT_NE(modelNodesInLayers("&sceneLayers=" + Guid::New().Text() + "&sceneLayers=" + waterLayerId), "[]");
}

TEST_F(DemoServerTest, MapTilesAre1024PixelsWide) {
  const Image mapTile = DecodeImage(Get("/tiles/Aerial/18-130981-87168")->body);
  EXPECT_EQ(std::pair(mapTile.Width, mapTile.Height), std::pair(1024, 1024));
}

// The demo must refuse the same requests as the real services. Otherwise the application would fail only with those
// services. Also checks that street images are found near a position.
TEST_F(DemoServerTest, PublicServicesRefuseInvalidRequests) {
  const std::string placeSearchPath = "/maps/api/place/findplacefromtext/json?input=demo&inputtype=textquery&fields=";
  const auto findPlace = [&](const std::string& fields) {
    return FromJson<PlaceViewModel>(Get(placeSearchPath + fields)->body);
  };
  EXPECT_FALSE(findPlace("formatted_address,geometry,name").Candidates.empty());
  const PlaceViewModel refusedSearch = findPlace("geometry,id");
  EXPECT_EQ(refusedSearch.Status, PlacesStatusCodeViewModel::INVALID_REQUEST);
  EXPECT_EQ(refusedSearch.ErrorMessage, "Unsupported field name 'id'");
  EXPECT_TRUE(refusedSearch.Candidates.empty());

  const DemoSite demoSite(DemoSite::DemoDescriptionPath());
  const auto locationQuery = [&](SitePoint point) {
    const GeoCoordinate coordinate = demoSite.ToGeoCoordinate(point);
    return Format("?location={0},{1}&radius=10", coordinate.Latitude, coordinate.Longitude);
  };
  const auto nearestImageEast = [&](SitePoint point) {
    const auto imageMetadata =
        FromJson<ImageMetadataViewModel>(Get("/maps/api/streetview/metadata" + locationQuery(point))->body);
    return imageMetadata.Status == StatusCodeViewModel::OK
               ? std::optional(
                     demoSite.ToSitePoint(imageMetadata.Location.Latitude, imageMetadata.Location.Longitude).East)
               : std::nullopt;
  };
  EXPECT_NEAR(nearestImageEast({13, 3}).value(), 10, 0.01);
  EXPECT_FALSE(nearestImageEast({13, 12}));
  const std::string viewQuery = "&pitch=0&fov=90&heading=";
  const auto streetImageAt = [&](SitePoint point) {
    return Get("/maps/api/streetview" + locationQuery(point) + viewQuery + "90")->body;
  };
  EXPECT_EQ(streetImageAt({13, 3}), streetImageAt({10, 0}));
  EXPECT_NE(streetImageAt({13, 3}), streetImageAt({20, 0}));
  EXPECT_EQ(Get("/maps/api/streetview" + locationQuery({}) + viewQuery + "390")->status, 400);
}

TEST_F(DemoServerTest, StoresAndDeletesPostedPlacemark) {
  const auto placemarks = FindPlacemarks("north", 150);
  const auto manhole = *std::ranges::find_if(placemarks, [](const auto& p) { return p->Subtype == "Manhole"; });
  const std::string placemarksPath = "/companies/acme/teams/north/sources/" + manhole->DataSourceSlug + "/layer/" +
                                     manhole->FeatureLayerConfigurationId.Text() + "/placemarks";
  const std::string geometryJson = R"({"GeometryTypeSerializable":0,"GeoCoordinate":{"Lat":51.5008,"Long":-0.1246}})";
  const auto creationResponse =
      Post(placemarksPath, R"({"Geometry":)" + geometryJson + R"(,"Attributes":[{"Key":"Material","Value":"3"}]})");
  ASSERT_EQ(creationResponse->status, 200) << creationResponse->body;
  const JsonDocument creationResult(creationResponse->body);
  const std::string createdPlacemarkId = creationResult.Root().RequiredMember("Data").AsText();

  const std::string placemarkPath =
      "/api/companies/acme/teams/north/datasources/" + manhole->DataSourceSlug + "/placemarks/" + createdPlacemarkId;
  const auto storedRecord = FromJson<PlacemarkFullDataViewModel>(Get(placemarkPath)->body);
  EXPECT_DOUBLE_EQ(storedRecord.Latitude, 51.5008);
  EXPECT_EQ(storedRecord.DescriptionData.front(), (KeyValue{"Material", "Steel"}));

  EXPECT_EQ(Post(placemarksPath + "/" + createdPlacemarkId + "/deletions", "")->status, 204);
  EXPECT_EQ(Get(placemarkPath)->status, 404);
}

TEST_F(DemoServerTest, TokenRenewalKeepsRole) {
  const auto identity =
      FromJson<IdentityViewModel>(Post("/api/identity/signinsuperdevice", R"({"Token":"demo"})")->body);
  const auto renewalResponse = Post("/api/identity/refreshaccesstoken", R"({"Data":")" + identity.RefreshToken + "\"}");
  EXPECT_EQ(FromJson<IdentityViewModel>(renewalResponse->body).Roles, std::vector<std::string>{"SuperDevice"});
}

TEST_F(DemoServerTest, SimulatesRequestedFaults) {
  const std::string companiesPath = "/api/companies?fields=";
  Server.AddFault({.Path = "/api/companies", .Status = 503, .Times = 2});
  EXPECT_EQ(Get(companiesPath)->status, 503);
  EXPECT_EQ(Get(companiesPath)->status, 503);
  EXPECT_EQ(Get(companiesPath)->status, 200);

  Server.AddFault({.Path = "/api/companies", .IsResponseCut = true, .Times = 1});
  EXPECT_FALSE(Get(companiesPath));
  Server.AddFault({.Path = "/api/companies", .IsResponseLost = true, .Times = 1});
  EXPECT_FALSE(Get(companiesPath));
  EXPECT_EQ(Post("/demo/fail?path=/api/companies&garble=1", "")->status, 204);
  EXPECT_THROW(JsonDocument(Get(companiesPath)->body), JsonError);
  Server.ClearFaults();
  EXPECT_EQ(Get(companiesPath)->status, 200);
  Server.ExpireTokens();
  EXPECT_EQ(Get(companiesPath)->status, 401);

  std::vector<int> responseStatuses;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target == companiesPath) responseStatuses.push_back(request.Status);
  EXPECT_EQ(responseStatuses, (std::vector{503, 503, 200, 0, 200, 200, 200, 401}));
  EXPECT_NE(ReadFile(RequestLogPath).find(R"("Status":401)"), std::string::npos);
}

TEST_F(DemoServerTest, StoresTagAfterGatewayTimeout) {
  const std::string tagsPath = "/api/companies/acme/teams/north/tags";
  const auto countTags = [&] {
    const std::string nearbyQuery = "/inradius?latitude=10&longitude=10&radiusInMeters=1";
    return FromJson<std::vector<TagViewModel>>(Get(tagsPath + nearbyQuery)->body).size();
  };
  const std::string tagJson = R"({"GeoLocation":{"Latitude":10,"Longitude":10,"Altitude":0}})";
  Server.AddFault({.Path = "/tags", .Status = 504, .IsResponseLost = true, .HandledAfterSeconds = 600, .Times = 1});
  EXPECT_EQ(Post(tagsPath, tagJson)->status, 504);
  EXPECT_EQ(countTags(), 0u);
  Server.ClearFaults();
  EXPECT_EQ(countTags(), 1u);

  EXPECT_EQ(Post("/demo/fail?path=/tags&lost=1&stored-after=0.2&times=1", "")->status, 204);
  EXPECT_FALSE(Post(tagsPath, tagJson));
  std::size_t tagCount = countTags();
  EXPECT_EQ(tagCount, 1u);
  for (int attempt = 0; attempt < 100 && tagCount == 1; ++attempt) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    tagCount = countTags();
  }
  EXPECT_EQ(tagCount, 2u);
}

TEST_F(DemoServerTest, LimitsBandwidth) {
  Server.SetBytesPerSecond(100000);
  const auto startedAt = std::chrono::steady_clock::now();
  EXPECT_EQ(Post("/nowhere", std::string(20000, 'x'))->status, 404);
  EXPECT_GT(std::chrono::steady_clock::now() - startedAt, std::chrono::milliseconds(150));
}

}  // namespace
}  // namespace plom
