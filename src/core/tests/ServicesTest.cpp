#include <GeographicLib/Geodesic.hpp>

#include "AudioClipsManager.h"
#include "Camera.h"
#include "PlomTest.h"
#include "SceneExtensions.h"
#include "Telemetry.h"
#include "TestRoot.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

class ServicesTest : public PlomTest {};

TEST_F(ServicesTest, SessionRejectsUnknownAndMistypedProperties) {
  EXPECT_FALSE(Session->GetProperty<Guid>("SessionId").IsEmpty());
  EXPECT_EQ(Session->GetProperty<std::string>("DeviceName"), "Model 7");
  // No company has been chosen yet, so the accessor throws, and the message is compared word for
  // word.
  EXPECT_EQ(ExceptionMessageOf([&] { Session->ActiveCompany(); }),
            "Property with name 'ActiveCompany' does not represented in ExecutionContext");
  // Starts with a filled id to show that a failed TryGetProperty() empties the output instead of
  // leaving the old value in it.
  Guid companyId = Guid::New();
  EXPECT_FALSE(Session->TryGetProperty("ActiveCompanyId", companyId));
  EXPECT_TRUE(companyId.IsEmpty());
  Session->SetProperty("Key", "text");
  int propertyValue = 0;
  // A wrong type throws, unlike a missing property, for which TryGetProperty() returns false.
  // Names are case-sensitive, so "key" does not find "Key".
  EXPECT_THROW(Session->TryGetProperty("Key", propertyValue), InvalidCast);
  EXPECT_THROW(Session->GetProperty<std::string>("key"), std::invalid_argument);
}

// Also tests the user's heading and the limit of the user's height.
TEST_F(ServicesTest, ConvertsCameraPositionToUserLocation) {
  auto& locationManager = SceneObject::Create("Location")->Add<UserLocationManager>();
  auto& sceneRoot = SceneObject::Create("SceneOrigin")->Add<TestRoot>();
  const auto cameraObject = SceneObject::Create("Camera");
  cameraObject->SetTag("MainCamera");
  cameraObject->Add<Camera>();
  EXPECT_EQ(ExceptionMessageOf([&] { locationManager.Init(nullptr); }), "Value cannot be null: sceneManager");
  locationManager.Init(&sceneRoot);
  locationManager.UpdateOriginLocation({45, 7, 300});

  constexpr double METRES_PER_LATITUDE = 111131.7, METRES_PER_LONGITUDE = 78846.8;  // per degree at 45° north
  struct Case {
    float RootYaw;
    Vector3 CameraPosition;
    double MetresNorth, MetresEast;
  };
  // Positions count from the root at (1, 2, 0), so a camera at x = 101 is 100 metres away. With a
  // yaw of 0, x points east. With a yaw of 90 the root's forward axis lies along x, so the same
  // walk leads 100 metres north, and 50 metres along z lead west. The camera's height must not
  // affect the altitude.
  for (const auto& [rootYaw, cameraPosition, metresNorth, metresEast] :
       {Case{0, {1, 5, 0}, 0, 0}, {0, {101, 0, 0}, 0, 100}, {90, {101, 0, 0}, 100, 0}, {90, {1, 0, 50}, 0, -50}}) {
    sceneRoot.Object().SetPosition({1, 2, 0});
    sceneRoot.Object().SetEuler({0, rootYaw, 0});
    cameraObject->SetPosition(cameraPosition);
    const GeoCoordinate userLocation = locationManager.GetUserLocation();
    // Turns the difference in degrees into metres, so that one tolerance of a centimetre serves
    // both axes.
    EXPECT_NEAR((userLocation.Latitude - 45) * METRES_PER_LATITUDE, metresNorth, 0.01);
    EXPECT_NEAR((userLocation.Longitude - 7) * METRES_PER_LONGITUDE, metresEast, 0.01);
    EXPECT_EQ(userLocation.Altitude, 300);
  }
  locationManager.SetOriginRotation(-30);
  cameraObject->SetEuler({20, 10, 0});
  // The yaw of 10 and the origin's rotation of -30 add up to -20, which is reported as 340. The
  // pitch of 20 and the root's yaw from the last case don't count.
  EXPECT_NEAR(locationManager.GetUserRotation(), 340, 1e-3);
  // If the user tilts the phone down beyond the vertical, the heading must stay the same.
  cameraObject->SetRotation(FromEuler({0, 10, 0}) * AngleAxis(100, RIGHT));
  // At a pitch of 100 the camera's forward vector points backwards on the ground. A heading taken
  // from it alone would be 160.
  EXPECT_NEAR(locationManager.GetUserRotation(), 340, 1e-3);
  EXPECT_EQ(locationManager.GetUserHeight(), 1.2f);
  locationManager.SetUserHeight(25);
  // Heights above the limit are cut to it, so 25 becomes 20.
  EXPECT_EQ(locationManager.GetUserHeight(), 20);
}

// The location after a straight walk must match the geodesic calculation, at the equator and far north.
TEST_F(ServicesTest, LocationAfterWalkMatchesGeodesic) {
  const GeographicLib::Geodesic& ellipsoid = GeographicLib::Geodesic::WGS84();
  SceneObject& root = *SceneObject::Create("Root");
  const auto cameraObject = SceneObject::Create("Camera");
  cameraObject->SetTag("MainCamera");
  cameraObject->Add<Camera>();
  auto& locationManager = SceneObject::Create("Location")->Add<UserLocationManager>();
  locationManager.Init(&root.Add<TestRoot>());
  for (const double latitude : {0.0, 70.0})
    for (const double bearing : {0.0, 45.0, 90.0, 200.0})
      for (const auto& [walkedMetres, tolerance] : {std::pair(10.0, 0.01), {4000.0, 0.05}}) {
        locationManager.UpdateOriginLocation({latitude, 25});
        // The root stays unrotated at zero, so z is north and x is east. A yaw equal to the
        // bearing turns FORWARD into the direction of the walk.
        cameraObject->SetPosition(FromEuler({0, static_cast<float>(bearing), 0}) * FORWARD *
                                  static_cast<float>(walkedMetres));
        const GeoCoordinate userLocation = locationManager.GetUserLocation();
        double trueLatitude, trueLongitude, errorMetres;
        // Direct() gives the true end of the walk on the ellipsoid, and Inverse() the distance in
        // metres from there to the location under test.
        ellipsoid.Direct(latitude, 25, bearing, walkedMetres, trueLatitude, trueLongitude);
        ellipsoid.Inverse(trueLatitude, trueLongitude, userLocation.Latitude, userLocation.Longitude, errorMetres);
        EXPECT_LT(errorMetres, tolerance) << latitude << "° north, " << walkedMetres << " m to " << bearing << "°";
      }
}

// Telemetry owns the publisher, so the events go to a vector shared with the test, which can then
// read them. The event type "refused" simulates a failed connection.
struct TestPublisher : IEventPublisher {
  explicit TestPublisher(std::shared_ptr<std::vector<TelemetryEvent>> sentEvents) : SentEvents(std::move(sentEvents)) {}
  void SendEvent(const TelemetryEvent& event) override {
    if (event.EventType == "refused") throw std::runtime_error("no connection");
    SentEvents->push_back(event);
  }
  std::shared_ptr<std::vector<TelemetryEvent>> SentEvents;
};

TEST_F(ServicesTest, TelemetryAddsSessionDataAndLogsFailures) {
  const auto events = std::make_shared<std::vector<TelemetryEvent>>();
  Telemetry::SetPublisherFactory([events](TelemetryPlaceholder&) { return std::make_unique<TestPublisher>(events); });
  // Without its root object the instance can't be created. The same call must work once the object
  // exists again, so the failed attempt must leave nothing behind.
  DestroyNow(Ref<SceneObject>(FindObject("/DynamicObjects")));
  EXPECT_EQ(ExceptionMessageOf([] { Telemetry::Instance(); }),
            "Can't find root of the scene. DynamicObjects game object is expected.");
  SceneObject::Create("DynamicObjects");
  // Sent before a company is set, so this event carries the "NOT-SELECTED" texts expected below.
  Telemetry::Instance().Send(Constants::TelemetryEvents::APP_START);
  auto company = std::make_shared<CompanyViewModel>();
  company->Slug = "acme";
  company->TeamSlug = "north";
  Session->SetProperty("ActiveCompany", CompanyPtr(company));
  Telemetry::Instance().Send(Constants::TelemetryEvents::COMPANY_CHANGED, {{"from", "none"}});
  Telemetry::Instance().Send("refused");
  // An event without a type is dropped. Of the four events sent, the refused one is logged and two
  // arrive.
  Telemetry::Instance().Send("");
  EXPECT_EQ(Rig.LogCount("Telemetry error: refused: no connection"), 1);

  const auto& sentEvents = *events;
  ASSERT_EQ(sentEvents.size(), 2u);
  TelemetryEvent firstEvent = sentEvents[0];
  // Session and event ids are new in each run. They are emptied here, the session id after its
  // comparison, so that the JSON can be compared as fixed text.
  EXPECT_EQ(std::exchange(firstEvent.SessionId, {}), Session->GetProperty<Guid>("SessionId"));
  firstEvent.Id = {};
  EXPECT_EQ(
      ToJson(firstEvent),
      R"({"Id":"00000000-0000-0000-0000-000000000000","SessionId":"00000000-0000-0000-0000-000000000000",)"
      R"("DeviceId":"device-1","CompanyId":"00000000-0000-0000-0000-000000000000","CompanySlug":"NOT-SELECTED-YET",)"
      R"("TeamSlug":"NOT-SELECTED-TEAM-YET","CreationDateUtc":"2024-05-01T10:00:00Z","EventType":"app_started",)"
      R"("Data":{},"Platform":"ANDROID","DeviceName":"Model 7","AppVersion":"1.2.3","Project":"Plom",)"
      R"("OS":"Test OS 1","ApiVersion":"14.3","DeviceModel":"Model 7"})");
  EXPECT_EQ(sentEvents[1].CompanySlug + "/" + sentEvents[1].TeamSlug, "acme/north");
}

// Logs each start as "+" with the clip's number of samples, which tells the clips apart, and each
// stop as "-". IsPlaying() is constantly true, so a clip never seems to have ended by itself.
struct TestSpeaker : ISpeaker {
  std::string CallLog;
  int Play(const SoundClip& clip, float, bool) override {
    CallLog += Format("+{0} ", clip.Samples.size());
    return 0;
  }
  bool IsPlaying(int) const override { return true; }
  double PositionSeconds(int) const override { return 0; }
  void Stop(int) override { CallLog += "- "; }
};

TEST_F(ServicesTest, PlaysClipsByCaseInsensitiveName) {
  const auto speaker = std::make_shared<TestSpeaker>();
  CurrentPhone().Speaker = speaker;
  auto& clipsManager = SceneObject::Create("Audio")->Add<AudioClipsManager>();
  // The names differ only in case, so the second is reported as a duplicate and the first, with
  // one sample, stays.
  clipsManager.AudioClips = {{"Clicker", {.Samples = {1}}}, {"CLICKER", {.Samples = {1, 2}}}};
  Rig.RunFrames();
  EXPECT_EQ(Rig.LogCount("Audio clip with name CLICKER is duplicated."), 1);
  // With false as the last argument an existing clip is kept, so the next sounds still have one
  // sample. With true, further down, it is replaced by the one with three.
  clipsManager.AddAudioClip("clicker", {.Samples = {1, 2, 3}}, false);
  clipsManager.PlayAudioClip("clicker");
  clipsManager.PlayClipOneShot("Clicker");
  clipsManager.PlayAudioClip("Clicker");
  clipsManager.AddAudioClip("clicker", {.Samples = {1, 2, 3}}, true);
  clipsManager.PlayClipOneShot("Clicker");
  // PlayAudioClip() stops the clip it started before, hence the "-" ahead of the third start.
  // PlayClipOneShot() stops nothing and plays on top.
  EXPECT_EQ(speaker->CallLog, "+1 +1 - +1 +3 ");
  clipsManager.RemoveAudioClip("Clicker");
  clipsManager.PlayAudioClip("Clicker");
  EXPECT_EQ(Rig.LogCount("Audio clip to play with name Clicker is not found."), 1);
  EXPECT_GT(MakeClickSound().DurationSeconds(), 0.01);
}

}  // namespace
}  // namespace plom
