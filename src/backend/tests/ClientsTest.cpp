// Tests the exact requests of each client, and how it parses the responses.
#include <Lerc_c_api.h>
#include <gmock/gmock.h>

#include "ApiClient.h"
#include "BackendRig.h"
#include "BingApiClient.h"
#include "CompaniesApiClient.h"
#include "DataCollectionApiClient.h"
#include "Files.h"
#include "GeodataApiClient.h"
#include "GooglePlacesApiClient.h"
#include "GoogleStreetViewApiClient.h"
#include "HttpEventPublisher.h"
#include "IdentityApiClient.h"
#include "LandscapeApiFacade.h"
#include "LercDecode.h"
#include "MediaApiClient.h"
#include "PlacemarkOperationsApi.h"
#include "RealityCaptureApiClient.h"
#include "TagsApiClient.h"
#include "TemporaryFolder.h"

namespace plom {
namespace {

const Guid SAMPLE_ID = *Guid::Parse("01234567-89ab-cdef-0123-456789abcdef");
const FeatureLayerAddress LAYER_ADDRESS{"acme", "north", "water", SAMPLE_ID};

PlacemarkPtr CreateValve() {
  auto valve = std::make_shared<PlacemarkBaseDataViewModel>();
  valve->Id = "v1";
  valve->ObjectType = ObjectType::Point;
  valve->LayerId = "not this one";
  valve->FeatureLayerConfigurationId = SAMPLE_ID;
  valve->DataSourceSlug = "water";
  valve->DataSourceId = SAMPLE_ID;
  return valve;
}

constexpr const char* NO_PLACEMARK_JSON =
    R"("ObjectId":null,"ObjectType":null,"LayerId":null,"LayerName":null,"DataSourceSlug":null,"DataSourceId":null})";
constexpr const char* LINKED_VALVE_JSON =
    R"("ObjectId":"v1","ObjectType":1,"LayerId":"01234567-89ab-cdef-0123-456789abcdef","LayerName":"",)"
    R"("DataSourceSlug":"water","DataSourceId":"01234567-89ab-cdef-0123-456789abcdef"})";

class ClientsTest : public BackendTest {};

TEST_F(ClientsTest, EachClientSendsExpectedRequests) {
  const CompaniesApiClient companiesClient(Server.Url(), Session);
  const TagsApiClient tagsClient(Server.Url(), Session);
  const GeodataApiClient geodataClient(Server.Url(), Session);
  const DataCollectionApiClient dataCollectionClient(Server.Url(), Session);
  const PlacemarkOperationsApi operationsClient(Server.Url(), Session);
  const IdentityApiClient identityClient(Server.Url(), Session);
  const BingApiClient elevationClient("k", Session);
  const GooglePlacesApiClient placesClient("k", Session);
  const GoogleStreetViewApiClient streetViewClient("k", Session);
  const ApiClient locationClient(Session);
  const GeoCoordinate samplePosition(-33.5, 151.25, 7);
  const auto pointGeometry = std::make_shared<PointDto>(NewPosition{51.5, -0.12, {}});
  PlacemarkSearchInBboxRequest boxSearchRequest;
  boxSearchRequest.DisplayAtCalibration = true;
  boxSearchRequest.Count = 1000;
  const std::string layerPath = "/companies/acme/teams/north/sources/water/layer/" + SAMPLE_ID.Text();

  const struct {
    Routine Call;
    std::string Request;
    std::string Body;
    bool IsAuthorized = true;
  } cases[] = {
      {identityClient.SignInDeviceCoroutine("link", false, DeviceType::Android, "d", "n"),
       "POST /api/identity/signindevice", R"({"Token":"link","DeviceType":3,"DeviceId":"d","DeviceName":"n"})", false},
      {identityClient.SignInDeviceCoroutine("link", true, DeviceType::Android, "d", "n"),
       "POST /api/identity/signinsuperdevice", R"({"Token":"link","DeviceType":3,"DeviceId":"d","DeviceName":"n"})",
       false},
      {identityClient.SignInSuperDeviceByDeviceId(DeviceType::Ios, "d", "n"),
       "POST /api/identity/signinsuperdevicebydeviceid",
       R"({"Token":")" + AppSettings::Instance().DeviceSignInToken +
           R"(","DeviceType":2,"DeviceId":"d","DeviceName":"n"})",
       false},
      {identityClient.SignInBySharedLink("data", DeviceType::Android, "d", "n"), "POST /api/identity/signinsharedlink",
       R"({"SharedLinkData":"data","DeviceType":3,"DeviceId":"d","DeviceName":"n"})", false},
      {companiesClient.GetCompanies(), "GET /api/companies?fields=&api-version=14.3", ""},
      {companiesClient.GetCompany("acme", "north"),
       "GET /api/companies/acme?fields=Layers&teamSlug=north&api-version=14.3", ""},
      {companiesClient.GetPlacemarksInRadiusDelayed("acme", "north", {.Latitude = 51.5, .RadiusInMeters = 100}),
       "POST /api/companies/acme/teams/north/placemarks/inradius?api-version=14.3",
       R"({"Latitude":51.5,"Longitude":0,"RadiusInMeters":100,"TypeFilter":null,"Layers":null,"Size":0,"IncludeSymbols":false})"},
      {companiesClient.GetPlacemarksInRadius("acme", "north", {.Latitude = 51.5, .RadiusInMeters = 100},
                                             {SAMPLE_ID.Text()}),
       "POST /api/companies/acme/teams/north/placemarks/inradius?api-version=14.3",
       R"({"Latitude":51.5,"Longitude":0,"RadiusInMeters":100,"TypeFilter":null,"Layers":[")" + SAMPLE_ID.Text() +
           R"("],"Size":0,"IncludeSymbols":false})"},
      {companiesClient.GetPlacemarksInBBoxDelayed("acme", "north", boxSearchRequest),
       "POST /api/companies/acme/teams/north/placemarks/inbbox?api-version=14.3",
       R"({"MinLatitude":0,"MinLongitude":0,"MaxLatitude":0,"MaxLongitude":0,"TypeFilter":null,"Layers":null,"Size":0,)"
       R"("Count":1000,"DisplayAtCalibration":null,"IncludeSymbols":false})"},
      {companiesClient.GetPlacemarksInBBox("acme", "north", boxSearchRequest),
       "POST /api/companies/acme/teams/north/placemarks/inbbox?api-version=14.3",
       R"({"MinLatitude":0,"MinLongitude":0,"MaxLatitude":0,"MaxLongitude":0,"TypeFilter":null,"Layers":null,"Size":0,)"
       R"("Count":1000,"DisplayAtCalibration":true,"IncludeSymbols":false})"},
      {companiesClient.GetPlacemark("a/../b", "north?", "wa ter", "id#1"),
       "GET /api/companies/a%2F..%2Fb/teams/north%3F/datasources/wa%20ter/placemarks/id%231?api-version=14.3", ""},
      {companiesClient.CreateNote(
           "acme", "north",
           {.Latitude = 51.5, .Longitude = -0.125, .Azimuth = 90, .DeviceId = "d", .TextMessage = "leak"}),
       "POST /api/reports?companySlug=acme&teamSlug=north&api-version=14.3",
       R"({"Latitude":"51.5","Longitude":"-0.125","Azimuth":90,"DeviceId":"d","Screenshot":"","AudioMessage":"",)"
       R"("TextMessage":"leak","VideoRecord":"",)" +
           std::string(NO_PLACEMARK_JSON)},
      {companiesClient.GetGnssDeviceAccuracy("R 10"), "GET /api/gnssdevices/getaccuracy?name=R%2010&api-version=14.3",
       "", false},
      {tagsClient.GetTagsInRadius("acme", "north", samplePosition, 100),
       "GET "
       "/api/companies/acme/teams/north/tags/"
       "inradius?api-version=14.3&latitude=-33.5&longitude=151.25&radiusInMeters=100",
       ""},
      {tagsClient.CreateTag(
           "acme", "north",
           {.DeviceId = "d", .Location = samplePosition, .Type = TagType::Warning, .LinkedObject = CreateValve()}),
       "POST /api/companies/acme/teams/north/tags?api-version=14.3",
       R"({"GeoLocation":{"Latitude":-33.5,"Longitude":151.25,"Altitude":7,"HasAltitude":true},"CreatorDevice":"d","Type":2,)"
       R"("Comment":"","Photo":"","Recording":"",)" +
           std::string(LINKED_VALVE_JSON)},
      {tagsClient.UpdateTag("acme", "north", SAMPLE_ID, {.Comment = "x"}),
       "PUT /api/companies/acme/teams/north/tags/" + SAMPLE_ID.Text() + "?api-version=14.3",
       R"({"GeoLocation":{"Latitude":0,"Longitude":0,"Altitude":0,"HasAltitude":false},"CreatorDevice":"","Type":0,)"
       R"("Comment":"x","Photo":"","Recording":"",)" +
           std::string(NO_PLACEMARK_JSON)},
      {tagsClient.RemoveTag("acme", "north", SAMPLE_ID),
       "DELETE /api/companies/acme/teams/north/tags/" + SAMPLE_ID.Text() + "?api-version=14.3", ""},
      {dataCollectionClient.GetTemplates("acme", "north"),
       "GET /companies/acme/teams/north/placemarktemplates?api-version=14.3", ""},
      {dataCollectionClient.CreatePlacemark(LAYER_ADDRESS, "template", {{"depth", "1.5"}, {"note", {}}}, pointGeometry),
       "POST " + layerPath + "/placemarks?api-version=14.3",
       R"({"Geometry":{"GeometryTypeSerializable":0,"GeoCoordinate":{"Lat":51.5,"Long":-0.12,"AltOrNull":null},)"
       R"("GeoCoordinateMetaInfo":null},"Attributes":[{"Key":"depth","Value":"1.5"},{"Key":"note","Value":null}]})"},
      {operationsClient.GetAttributesInfos(LAYER_ADDRESS), "GET " + layerPath + "/attributesinfo?api-version=14.3", ""},
      {operationsClient.UpdatePlacemarkAttributes(LAYER_ADDRESS, "p 1", {}),
       "POST " + layerPath + "/placemarks/p%201/attributes?api-version=14.3", R"({"AttributeChanges":[]})"},
      {operationsClient.EditPosition(LAYER_ADDRESS, "p", std::make_shared<LineDto>()),
       "POST " + layerPath + "/placemarks/p/position?api-version=14.3",
       R"({"NewGeometry":{"GeometryTypeSerializable":1,"Points":[]}})"},
      {operationsClient.DeletePlacemark(LAYER_ADDRESS, "p"),
       "POST " + layerPath + "/placemarks/p/deletions?api-version=14.3", ""},
      {geodataClient.GetTileData("acme", "17-1-2", TileDataType::BingElevation, {}, true),
       "GET /api/geodata/acme/tiledata/17-1-2/BingElevation?defaultQuality=True&api-version=14.3&customProviderId=null",
       ""},
      {geodataClient.GetOrthometricHeightAtPoint("acme", -33.5, 151.25, SAMPLE_ID),
       "GET /api/geodata/acme/elevation/orthometric?latitude=-33.5&longitude=151.25&customProviderId=" +
           SAMPLE_ID.Text(),
       ""},
      {geodataClient.GetEllipsoidalHeightAtPoint("acme", samplePosition, {}),
       "GET /api/geodata/acme/elevation/ellipsoidal?latitude=-33.5&longitude=151.25&customProviderId=null", ""},
      {geodataClient.GetGeoidUndulationAtPoint(samplePosition),
       "GET /api/geodata/elevation/undulation?latitude=-33.5&longitude=151.25", ""},
      {elevationClient.GetOrthometricHeightAtPoint(samplePosition),
       "GET /REST/v1/Elevation/List?points=-33.5,151.25&key=k&heights=sealevel", "", false},
      {elevationClient.GetGeoidUndulationAtPoint(samplePosition),
       "GET /REST/v1/Elevation/SeaLevel?points=-33.5,151.25&key=k", "", false},
      {elevationClient.GetElevationDataForBBox(1, 2, 3, 4.5, 31, ElevationType::Orthometric),
       "GET /REST/v1/Elevation/Bounds?bounds=1,2,3,4.5&rows=32&cols=32&key=k&heights=seaLevel", "", false},
      {placesClient.FindPlace("High Street & 1", InputType::TextQuery,
                              BasicOutputFields::Name | BasicOutputFields::Types),
       "GET "
       "/maps/api/place/findplacefromtext/"
       "json?input=High%20Street%20%26%201&inputtype=textquery&fields=name%2Ctypes&key=k",
       "", false},
      {streetViewClient.GetStreetViewImagery(45.5, -75.25, 640, 320, 90, -10.5, 90),
       "GET /maps/api/streetview?location=45.5,-75.25&size=640x320&heading=90&pitch=-10.5&fov=90&key=k", "", false},
      {streetViewClient.GetStreetViewImagery(45.5, -75.25, 640, 640, -99.75, 0, 90),
       "GET /maps/api/streetview?location=45.5,-75.25&size=640x640&heading=260.25&pitch=0&fov=90&key=k", "", false},
      {streetViewClient.GetStreetViewImagery(45.5, -75.25, 640, 640, 570, 0, 90),
       "GET /maps/api/streetview?location=45.5,-75.25&size=640x640&heading=210&pitch=0&fov=90&key=k", "", false},
      {streetViewClient.GetStreetViewImageryMetadata(45.5, -75.25),
       "GET /maps/api/streetview/metadata?location=45.5,-75.25&key=k&radius=10", "", false},
      {locationClient.GetLocationFromWifiPoints({{"aa:bb", -60}}), "POST /geolocation/v1/geolocate?key=demo-key",
       R"({"wifiAccessPoints":[{"macAddress":"aa:bb","signalStrength":-60}]})", false},
      {locationClient.GetStreetViewCoverageImage(1205, 1539, 12),
       "GET /mapslt?lyrs=svv&x=1205&y=1539&z=12&w=256&h=256&style=40&scale=2", "", false},
  };
  for (const auto& [apiCall, expectedRequest, body, isAuthorized] : cases) {
    SCOPED_TRACE(expectedRequest);
    Run(apiCall);
    const auto receivedRequests = Server.TakeRequests();
    ASSERT_EQ(receivedRequests.size(), 1u);
    EXPECT_EQ(receivedRequests[0].method + " " + receivedRequests[0].target, expectedRequest);
    EXPECT_EQ(receivedRequests[0].body, body);
    EXPECT_EQ(receivedRequests[0].get_header_value("Content-Type"), body.empty() ? "" : "application/json");
    EXPECT_EQ(receivedRequests[0].has_header("Authorization"), isAuthorized);
  }
}

TEST_F(ClientsTest, MissingArgumentsFailWithoutRequest) {
  const CompaniesApiClient companiesClient(Server.Url(), Session);
  const TagsApiClient tagsClient(Server.Url(), Session);
  const PlacemarkOperationsApi operationsClient(Server.Url(), Session);
  const std::pair<Routine, const char*> cases[] = {
      {companiesClient.GetCompany("acme", ""), "Value cannot be null: team"},
      {companiesClient.GetPlacemarksInRadiusDelayed("", "north", {}), "Value cannot be null: companySlug"},
      {companiesClient.GetGnssDeviceAccuracy(""), "name shouldn't be empty."},
      {tagsClient.RemoveTag("acme", "", SAMPLE_ID), "Value cannot be null: companySlug"},
      {DataCollectionApiClient(Server.Url(), Session)
           .CreatePlacemark({"a", "t", "s", {}}, "p", {}, std::make_shared<PointDto>()),
       "Value cannot be null: featureLayerConfigurationId"},
      {operationsClient.EditPosition(LAYER_ADDRESS, "p", nullptr), "Value cannot be null: geometry"},
      {BingApiClient("k", Session).GetElevationDataForBBox(0, 0, 1, 1, 32, ElevationType::Ellipsoidal),
       "Bing maps don't support grids bigger than 31x31: gridSize"},
      {ApiClient(Session).GetLocationFromWifiPoints({}), "List of points could not be null or empty"}};
  for (const auto& [apiCall, expectedMessage] : cases) EXPECT_EQ(ExceptionMessageOf(apiCall), expectedMessage);
  EXPECT_TRUE(Server.TakeRequests().empty());
  EXPECT_THROW(TagsApiClient("", Session), std::invalid_argument);
  EXPECT_THROW(TagsApiClient(Server.Url(), nullptr), std::invalid_argument);
}

TEST_F(ClientsTest, ParsesValidAndRejectsInvalidResponses) {
  Server.SetResponse(200, R"({"resourceSets":[{"resources":[{"elevations":[3,1.5,2,2],"offsets":[]}]}]})");
  const BingApiClient elevationClient("k", Session);
  EXPECT_EQ(ResultOf<float>(elevationClient.GetEllipsoidalHeightAtPoint({})), 3);
  EXPECT_EQ(ResultOf<float>(elevationClient.GetGeoidUndulationAtPoint({})), 0);
  const auto heightGrid = ResultOf(elevationClient.GetElevationDataForBBox(0, 0, 1, 1, 1, ElevationType::Ellipsoidal));
  EXPECT_EQ(std::tuple(heightGrid.Columns, heightGrid.Min, heightGrid.Max), std::tuple(2, 1.5f, 3.0f));
  Server.SetResponse(200, R"({"resourceSets":[]})");
  EXPECT_NE(ExceptionMessageOf(elevationClient.GetGeoidUndulationAtPoint({})), "");

  Server.SetResponse(
      200,
      R"({"candidates":[{"geometry":{"location":{"lat":1.5,"lng":-2}}}],"status":"ZERO_RESULTS","error_message":"e"})");
  const auto placeSearchResponse = ResultOf(GooglePlacesApiClient("k", Session).FindPlace("x", InputType::TextQuery));
  EXPECT_EQ(placeSearchResponse.Status, PlacesStatusCodeViewModel::ZERO_RESULTS);
  EXPECT_EQ(placeSearchResponse.Candidates.at(0).GetReadableIdentificator(), "1.5, -2");
  Server.SetResponse(200, R"({"date":"2019-07","pano_id":"p","status":"OK"})");
  const auto imageMetadata = ResultOf(GoogleStreetViewApiClient("k", Session).GetStreetViewImageryMetadata(0, 0));
  EXPECT_EQ(FormatIsoTime(imageMetadata.Date).substr(0, 7), "2019-07");

  Server.SetResponse(200, R"({"location":{"lat":1.5,"lng":-2}})");
  const auto detectedLocation = ResultOf(ApiClient(Session).GetLocationFromWifiPoints({{"a", 1}}));
  EXPECT_EQ(detectedLocation.Coordinate, GeoCoordinate(1.5, -2));
  EXPECT_EQ(detectedLocation.Accuracy, 0);
  Server.SetResponse(200, R"({"accuracy":5})");
  EXPECT_NE(ExceptionMessageOf(ApiClient(Session).GetLocationFromWifiPoints({{"a", 1}})), "");

  Server.SetResponse(200, "0.02");
  EXPECT_EQ(ResultOf<double>(CompaniesApiClient(Server.Url(), Session).GetGnssDeviceAccuracy("R")), 0.02);
  Server.SetResponse(200, "");
  EXPECT_EQ(ResultOf(IdentityApiClient(Server.Url(), Session).SignInSuperDeviceByDeviceId({}, "", "")), nullptr);
  EXPECT_TRUE(ResultOf<std::vector<TagViewModel>>(TagsApiClient(Server.Url(), Session).GetTagsInRadius("a", "n", {}, 1))
                  .empty());
  Server.SetResponse(200, "[null,{}]");
  EXPECT_EQ(ResultOf<std::vector<CompanyPtr>>(CompaniesApiClient(Server.Url(), Session).GetCompanies()).size(), 1u);
  for (const char* invalidHeight : {"-9999", "-999", "null"}) {
    Server.SetResponse(200, Format(R"({{"Data":{0}}})", invalidHeight));
    EXPECT_NE(ExceptionMessageOf(GeodataApiClient(Server.Url(), Session).GetEllipsoidalHeightAtPoint("acme", {}, {})),
              "")
        << invalidHeight;
  }
  // An empty response is a failure. It must not be read as a height of 0 m, a file without a URL or an empty search
  // result.
  for (const char* emptyResponse : {"", "null"}) {
    Server.SetResponse(200, emptyResponse);
    for (const Routine& apiCall : std::vector<Routine>{
             GeodataApiClient(Server.Url(), Session).GetGeoidUndulationAtPoint({}),
             MediaApiClient(Server.Url(), Session).UploadFile("a.jpg", "bytes", "TagsImage", "image/jpg"),
             CompaniesApiClient(Server.Url(), Session).GetPlacemarksInRadiusDelayed("a", "n", {})})
      EXPECT_NE(ExceptionMessageOf(apiCall), "");
  }
  Server.SetResponse(500, "image");
  EXPECT_NE(ExceptionMessageOf(ApiClient(Session).GetStreetViewCoverageImage(1, 2, 3)), "");
}

TEST_F(ClientsTest, SearchesSkipInvalidPlacemarks) {
  const CompaniesApiClient companiesClient(Server.Url(), Session);
  Server.SetResponse(200, R"({"PlacemarkBaseDataList":[
      {"Id":"empty","GeometryType":2,"Geometry":{"GeometryType":2,"Geometries":[]}},
      {"Id":"none","GeometryType":2,"Geometry":null},
      {"Id":"nowhere","GeometryType":0,"Latitude":null,"Longitude":null},
      {"Id":"bent","GeometryType":1,"Geometry":{"GeometryType":1,"Points":[{"Latitude":null}]}},
      {"Id":"strange","Geometry":{"GeometryType":4}},
      {"Id":"good","GeometryType":0,"Geometry":{"GeometryType":0,"Latitude":1,"Longitude":2}}],"Count":3,"ReturnedPlacemarkSize":1})");
  const auto searchResult = ResultOf(companiesClient.GetPlacemarksInRadiusDelayed("acme", "north", {}));
  ASSERT_EQ(searchResult->PlacemarkBaseDataList.size(), 1u);
  EXPECT_TRUE(searchResult->PlacemarkBaseDataList[0]->IsPoint());
  EXPECT_EQ(Rig.LogCount("is left out"), 5);
  EXPECT_EQ(searchResult->PlacemarkBaseDataList.SkippedIds.size(), 5u);
  EXPECT_EQ(Rig.LogCount("Get 3 placemarks in radius with data size Base"), 1);

  Server.SetResponse(200, R"({"PlacemarkBaseDataList":{}})");
  EXPECT_EQ(ExceptionMessageOf(companiesClient.GetPlacemarksInBBox("acme", "north", {})),
            "Async coroutine is failed, reason: PlacemarkBaseDataList: expected a list, found an object.");
}

TEST_F(ClientsTest, TagSearchSkipsInvalidAndDeletedTags) {
  Server.SetResponse(200, R"([{"Comment":"broken","GeoLocation":{"Latitude":null}},
                         {"Comment":"removed","IsDeleted":true},
                         {"Comment":"leak","GeoLocation":{"Latitude":1,"Longitude":2}}])");
  const auto tags =
      ResultOf<std::vector<TagViewModel>>(TagsApiClient(Server.Url(), Session).GetTagsInRadius("a", "n", {}, 1));
  ASSERT_EQ(tags.size(), 1u);
  EXPECT_EQ(tags[0].Comment, "leak");
}

TEST_F(ClientsTest, UploadsFilesAndRegistersCaptures) {
  const MediaApiClient mediaClient(Server.Url(), Session);
  Server.SetResponse(201, R"("http://files/1?uri=x")");
  EXPECT_EQ(ResultOf<std::string>(mediaClient.UploadFile("a.jpg", "bytes", "TagsImage", "image/jpg")),
            "http://files/1?uri=x");
  EXPECT_EQ(RunUntilFinished(mediaClient.UploadFileAsync("DataSourceFile ", "scan", "/data/scan.glb", "mesh",
                                                         "model/gltf-binary", {}))
                .Result(),
            "http://files/1?uri=x");
  const auto uploadRequests = Server.TakeRequests();
  EXPECT_EQ(uploadRequests[0].target, "/api/media/TagsImage");
  const auto uploadedPhoto = uploadRequests[0].get_file_value("file");
  EXPECT_EQ(std::tuple(uploadedPhoto.filename, uploadedPhoto.content, uploadedPhoto.content_type),
            std::tuple("a.jpg", "bytes", "image/jpg"));
  EXPECT_EQ(uploadRequests[1].target, "/api/media/DataSourceFile%20");
  EXPECT_EQ(uploadRequests[1].get_file_value("scan").content, "mesh");

  const TemporaryFolder folder;
  const auto meshFile = folder.Write("scan", "streamed mesh");
  const auto uploadStreamedFile = [&] {
    return RunUntilFinished(mediaClient.UploadFileAsync("DataSourceFile ", "scan", meshFile, "", "model/x", {}));
  };
  uploadStreamedFile().Result();
  EXPECT_EQ(Server.TakeRequests().at(0).get_file_value("scan").content, "streamed mesh");
  std::filesystem::remove(meshFile);
  EXPECT_THROW(uploadStreamedFile().Result(), std::runtime_error);

  Server.SetResponse(200, R"("")");  // a response with an empty URL
  EXPECT_EQ(ExceptionMessageOf(mediaClient.UploadFile("a.jpg", "bytes", "TagsImage", "image/jpg")),
            "The media service returned no address.");
  EXPECT_THROW(RunUntilFinished(mediaClient.UploadFileAsync("t", "n", "p", "b", "m", {})).Result(), std::runtime_error);
  Server.TakeRequests();

  Server.SetResponse(200, "png");
  EXPECT_EQ(ResultOf<std::string>(mediaClient.GetThumbnailImage(Server.Url() + "/logo?id=1", 64)), "png");
  EXPECT_EQ(Server.TakeRequests()[0].target, "/logo?id=1&width=64&height=64");

  Server.SetResponse(500);
  const RealityCaptureApiClient realityCaptureClient(Server.Url(), Session);
  RealityCaptureVideoCreateViewModel video("a.mp4", {}, GnssMode::ExternalOnly, 1920, 1080);
  EXPECT_EQ(RunUntilFinished(realityCaptureClient.CreateRealityCaptureVideoAsync("acme", "north", video, {}))
                .Result()
                ->Status,
            500);
  const auto registrationRequest = Server.TakeRequests().at(0);
  EXPECT_EQ(registrationRequest.get_header_value("Content-Type"), "application/json; charset=UTF-8");
  EXPECT_EQ(registrationRequest.target, "/api/companies/acme/reality-captures/video?api-version=14.3&teamSlug=north");
  EXPECT_EQ(
      registrationRequest.body,
      R"({"FileUrl":"","GnssMode":2,"FileName":"a.mp4","Coordinates":[],"VideoWidthResolution":1920,"VideoHeightResolution":1080})");
  EXPECT_THROW(RunUntilFinished(realityCaptureClient.CreateRealityCaptureModelAsync("acme", "", {}, {})).Result(),
               std::invalid_argument);
  EXPECT_THROW(RunUntilFinished(mediaClient.UploadFileAsync("t", "n", "p", "b", "m", {})).Result(), std::runtime_error);
}

TEST_F(ClientsTest, TelemetryFailuresAreOnlyLogged) {
  HttpEventPublisher eventPublisher(*RoutineHost, Server.Url(), Session);
  Server.SetResponse(500);
  TelemetryEvent telemetryEvent;
  telemetryEvent.EventType = "app_started";
  eventPublisher.SendEvent(telemetryEvent);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Rest request failed.") == 1; }));
  const auto sentRequest = Server.TakeRequests().at(0);
  EXPECT_EQ(sentRequest.target, "/api/telemetry?api-version=14.3");
  EXPECT_FALSE(sentRequest.has_header("Authorization"));
  EXPECT_EQ(FromJson<TelemetryEvent>(sentRequest.body).EventType, "app_started");
}

// Returns a compressed tile. Each cell is 0.25 m higher than the previous cell. Cells with a 0 in the mask have no
// height. If missingHeight is given, the blob stores this number in such cells instead of the mask.
std::string EncodeBlob(int columns, int rows, int bands = 1, int depth = 1, std::vector<unsigned char> mask = {},
                       std::optional<float> missingHeight = {}) {
  std::vector<float> heights(static_cast<std::size_t>(columns * rows * bands * depth));
  for (std::size_t i = 0; i < heights.size(); ++i) heights[i] = static_cast<float>(i) * 0.25f;
  for (std::size_t i = 0; missingHeight && i < heights.size(); ++i)
    if (!mask[i]) heights[i] = *missingHeight;
  if (missingHeight) mask.clear();
  constexpr unsigned FLOAT_TYPE_CODE = 6;
  std::string blob(heights.size() * 8 + 1000, '\0');
  unsigned writtenBytes = 0;
  EXPECT_EQ(
      lerc_encode(heights.data(), FLOAT_TYPE_CODE, depth, columns, rows, bands, mask.empty() ? 0 : 1, mask.data(), 0,
                  reinterpret_cast<unsigned char*>(blob.data()), static_cast<unsigned>(blob.size()), &writtenBytes),
      0u);
  blob.resize(writtenBytes);
  return blob;
}

TEST_F(ClientsTest, DecodesTerrainTilesAndRejectsInvalidOnes) {
  const LandscapeApiFacade landscapeFacade("k", Server.Url(), Session);
  std::string blob = EncodeBlob(65, 65);
  Server.SetResponse([&](const httplib::Request& request) -> FakeResponse {
    if (request.path != "/blob") return {200, R"({"Value":")" + Server.Url() + R"(/blob?sig=a%2Bb+c"})"};
    return {200, blob};
  });
  const auto loadTile = [&] { return landscapeFacade.GetTileData("acme", TileDataType::BingElevation, {}, "17-1-2"); };
  const auto terrainTile = ResultOf(loadTile());
  EXPECT_EQ(std::tuple(terrainTile.Columns, terrainTile.Rows, terrainTile.Heights.size()),
            std::tuple(65, 65, std::size_t{4225}));
  EXPECT_EQ(std::tuple(terrainTile.Min, terrainTile.Max, terrainTile.Heights[66]), std::tuple(0.0f, 1056.0f, 16.5f));
  const auto downloadRequest = Server.TakeRequests().at(1);
  EXPECT_EQ(downloadRequest.target, "/blob?sig=a%2Bb+c");
  EXPECT_FALSE(downloadRequest.has_header("Authorization"));

  const std::string truncatedBlob = blob.substr(0, blob.size() / 2);
  for (const std::optional<float> missingHeight : {std::optional<float>(), {-9999}, {-999}, {32767}, {-3.4e38f}}) {
    SCOPED_TRACE(missingHeight.value_or(0));
    blob = EncodeBlob(3, 3, 1, 1, {1, 1, 0, 1, 0, 0, 0, 0, 0}, missingHeight);
    // The blob has only the heights 0, 0.25 and 0.75. The decoder calculates the others.
    const auto filledTile = ResultOf(loadTile());
    const float filledHeight = (0 + 0.25f + 0.75f) / 3;
    EXPECT_THAT(filledTile.Heights,
                testing::Pointwise(testing::FloatNear(1e-6f), {0.0f, 0.25f, 0.25f, 0.75f, filledHeight, 0.25f, 0.75f,
                                                               0.75f, (filledHeight + 1) / 3}));
    blob = EncodeBlob(3, 3, 1, 1, std::vector<unsigned char>(9, 0), missingHeight);
    EXPECT_TRUE(ResultOf(loadTile()).Heights.empty());
  }

  std::string hugeBlob = EncodeBlob(5000, 1);
  const struct {
    const char* Description;
    std::string Blob;
  } invalidBlobs[] = {{"no blob", "<html>"},
                      {"empty", ""},
                      {"truncated", truncatedBlob},
                      {"two bands", EncodeBlob(4, 4, 2)},
                      {"two values a cell", EncodeBlob(4, 4, 1, 2)},
                      {"huge", hugeBlob}};
  int failureCount = 0;
  for (const auto& [description, invalidBlob] : invalidBlobs) {
    blob = invalidBlob;
    EXPECT_NE(ExceptionMessageOf(loadTile()), "") << description;
    EXPECT_EQ(Rig.LogCount("Convert lerc to EllipsoidData failed, "), ++failureCount) << description;
  }
  blob = EncodeBlob(64, 65);
  EXPECT_NE(ExceptionMessageOf(loadTile()), "");
  EXPECT_EQ(Rig.LogCount("actual rows number is 65, columns number is 64"), 1);
}

}  // namespace
}  // namespace plom
