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

TEST_F(ServicesTest, SessionHasPhonePropertiesAndChecksTypes) {
  EXPECT_FALSE(Session->GetProperty<Guid>("SessionId").IsEmpty());
  EXPECT_EQ(Session->GetProperty<std::string>("DeviceName"), "Model 7");
  EXPECT_EQ(FailureOf([&] { Session->ActiveCompany(); }),
            "Property with name 'ActiveCompany' does not represented in ExecutionContext");
  Guid id = Guid::New();
  EXPECT_FALSE(Session->TryGetProperty("ActiveCompanyId", id));
  EXPECT_TRUE(id.IsEmpty());
  Session->SetProperty("Key", "text");
  int number = 0;
  EXPECT_THROW(Session->TryGetProperty("Key", number), InvalidCast);
  EXPECT_THROW(Session->GetProperty<std::string>("key"), std::invalid_argument);
}

TEST_F(ServicesTest, ConvertsScenePositionsToCoordinates) {
  auto& manager = SceneObject::Create("Location")->Add<UserLocationManager>();
  auto& root = SceneObject::Create("SceneOrigin")->Add<TestRoot>();
  const auto cameraObject = SceneObject::Create("Camera");
  cameraObject->SetTag("MainCamera");
  cameraObject->Add<Camera>();
  EXPECT_EQ(FailureOf([&] { manager.Init(nullptr); }), "Value cannot be null: sceneManager");
  manager.Init(&root);
  manager.UpdateOriginLocation({45, 7, 300});

  constexpr double METRES_NORTH = 111131.7, METRES_EAST = 78846.8;  // per degree at 45° north
  struct Case {
    float RootYaw;
    Vector3 Position;
    double North, East;
  };
  for (const auto& [yaw, position, north, east] :
       {Case{0, {1, 5, 0}, 0, 0}, {0, {101, 0, 0}, 0, 100}, {90, {101, 0, 0}, 100, 0}, {90, {1, 0, 50}, 0, -50}}) {
    root.Object().SetPosition({1, 2, 0});
    root.Object().SetEuler({0, yaw, 0});
    cameraObject->SetPosition(position);
    const GeoCoordinate location = manager.GetUserLocation();
    EXPECT_NEAR((location.Latitude - 45) * METRES_NORTH, north, 0.01);
    EXPECT_NEAR((location.Longitude - 7) * METRES_EAST, east, 0.01);
    EXPECT_EQ(location.Altitude, 300);
  }
  manager.SetOriginRotation(-30);
  cameraObject->SetEuler({20, 10, 0});
  EXPECT_NEAR(manager.GetUserRotation(), 340, 1e-3);
  // The user tilts the phone down beyond the vertical. The heading must stay the same.
  cameraObject->SetRotation(FromEuler({0, 10, 0}) * AngleAxis(100, RIGHT));
  EXPECT_NEAR(manager.GetUserRotation(), 340, 1e-3);
  EXPECT_EQ(manager.GetUserHeight(), 1.2f);
  manager.SetUserHeight(25);
  EXPECT_EQ(manager.GetUserHeight(), 20);
}

// The location after a straight walk must match the geodesic calculation, at every latitude.
TEST_F(ServicesTest, WalkedDistanceMatchesGeodesic) {
  const GeographicLib::Geodesic& ellipsoid = GeographicLib::Geodesic::WGS84();
  SceneObject& root = *SceneObject::Create("Root");
  const auto cameraObject = SceneObject::Create("Camera");
  cameraObject->SetTag("MainCamera");
  cameraObject->Add<Camera>();
  auto& manager = SceneObject::Create("Location")->Add<UserLocationManager>();
  manager.Init(&root.Add<TestRoot>());
  for (const double latitude : {0.0, 70.0})
    for (const double bearing : {0.0, 45.0, 90.0, 200.0})
      for (const auto& [metres, tolerance] : {std::pair(10.0, 0.01), {4000.0, 0.05}}) {
        manager.UpdateOriginLocation({latitude, 25});
        cameraObject->SetPosition(FromEuler({0, static_cast<float>(bearing), 0}) * FORWARD *
                                  static_cast<float>(metres));
        const GeoCoordinate location = manager.GetUserLocation();
        double trueLatitude, trueLongitude, error;
        ellipsoid.Direct(latitude, 25, bearing, metres, trueLatitude, trueLongitude);
        ellipsoid.Inverse(trueLatitude, trueLongitude, location.Latitude, location.Longitude, error);
        EXPECT_LT(error, tolerance) << latitude << "° north, " << metres << " m to " << bearing << "°";
      }
}

struct Publisher : IEventPublisher {
  explicit Publisher(std::shared_ptr<std::vector<TelemetryEvent>> sentEvents) : SentEvents(std::move(sentEvents)) {}
  void SendEvent(const TelemetryEvent& event) override {
    if (event.EventType == "refused") throw std::runtime_error("no connection");
    SentEvents->push_back(event);
  }
  std::shared_ptr<std::vector<TelemetryEvent>> SentEvents;
};

TEST_F(ServicesTest, TelemetryAddsContextAndLogsFailures) {
  const auto events = std::make_shared<std::vector<TelemetryEvent>>();
  Telemetry::SetPublisherFactory([events](TelemetryPlaceholder&) { return std::make_unique<Publisher>(events); });
  DestroyNow(Ref<SceneObject>(FindObject("/DynamicObjects")));
  EXPECT_EQ(FailureOf([] { Telemetry::Instance(); }),
            "Can't find root of the scene. DynamicObjects game object is expected.");
  SceneObject::Create("DynamicObjects");
  Telemetry::Instance().Send(Constants::TelemetryEvents::APP_START);
  auto company = std::make_shared<CompanyViewModel>();
  company->Slug = "acme";
  company->TeamSlug = "north";
  Session->SetProperty("ActiveCompany", CompanyPtr(company));
  Telemetry::Instance().Send(Constants::TelemetryEvents::COMPANY_CHANGED, {{"from", "none"}});
  Telemetry::Instance().Send("refused");
  Telemetry::Instance().Send("");
  EXPECT_EQ(Rig.LogCount("Telemetry error: refused: no connection"), 1);

  const auto& sentEvents = *events;
  ASSERT_EQ(sentEvents.size(), 2u);
  TelemetryEvent first = sentEvents[0];
  EXPECT_EQ(std::exchange(first.SessionId, {}), Session->GetProperty<Guid>("SessionId"));
  first.Id = {};
  EXPECT_EQ(
      ToJson(first),
      R"({"Id":"00000000-0000-0000-0000-000000000000","SessionId":"00000000-0000-0000-0000-000000000000",)"
      R"("DeviceId":"device-1","CompanyId":"00000000-0000-0000-0000-000000000000","CompanySlug":"NOT-SELECTED-YET",)"
      R"("TeamSlug":"NOT-SELECTED-TEAM-YET","CreationDateUtc":"2024-05-01T10:00:00Z","EventType":"app_started",)"
      R"("Data":{},"Platform":"ANDROID","DeviceName":"Model 7","AppVersion":"1.2.3","Project":"Plom",)"
      R"("OS":"Test OS 1","ApiVersion":"14.3","DeviceModel":"Model 7"})");
  EXPECT_EQ(sentEvents[1].CompanySlug + "/" + sentEvents[1].TeamSlug, "acme/north");
}

struct Speaker : ISpeaker {
  std::string Calls;
  int Play(const SoundClip& clip, float, bool) override {
    Calls += Format("+{0} ", clip.Samples.size());
    return 0;
  }
  bool IsPlaying(int) const override { return true; }
  double PositionSeconds(int) const override { return 0; }
  void Stop(int) override { Calls += "- "; }
};

TEST_F(ServicesTest, PlaysClipsByCaseInsensitiveName) {
  const auto speaker = std::make_shared<Speaker>();
  CurrentPhone().Speaker = speaker;
  auto& clips = SceneObject::Create("Audio")->Add<AudioClipsManager>();
  clips.AudioClips = {{"Clicker", {.Samples = {1}}}, {"CLICKER", {.Samples = {1, 2}}}};
  Rig.RunFrames();
  EXPECT_EQ(Rig.LogCount("Audio clip with name CLICKER is duplicated."), 1);
  clips.AddAudioClip("clicker", {.Samples = {1, 2, 3}}, false);
  clips.PlayAudioClip("clicker");
  clips.PlayClipOneShot("Clicker");
  clips.PlayAudioClip("Clicker");
  clips.AddAudioClip("clicker", {.Samples = {1, 2, 3}}, true);
  clips.PlayClipOneShot("Clicker");
  EXPECT_EQ(speaker->Calls, "+1 +1 - +1 +3 ");
  clips.RemoveAudioClip("Clicker");
  clips.PlayAudioClip("Clicker");
  EXPECT_EQ(Rig.LogCount("Audio clip to play with name Clicker is not found."), 1);
  EXPECT_GT(MakeClickSound().Seconds(), 0.01);
}

}  // namespace
}  // namespace plom
