// Test fixture: a user walks with a receiver through a scene that should stay in its place. Tracking, fixes and the
// true position come from one simulated walk.
#pragma once

#include <utility>

#include "AntennaOffsetDetector.h"
#include "Camera.h"
#include "GpsUtils.h"
#include "IGnssManager.h"
#include "PhoneLocator.h"
#include "PlomTest.h"
#include "SceneBuilder.h"
#include "SensorModel.h"
#include "SimulatedAr.h"
#include "TemporaryFolder.h"
#include "TestAr.h"
#include "TestReceiver.h"
#include "TimeMachine.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {

// A simulated receiver. ReadGnss() returns its last fix.
struct Receiver : Component, IGnssManager {
  GnssData Fix;  // returned if there is no Model, or if the Model has no fix yet
  std::optional<SensorModel> Model;
  GnssMode Mode = GnssMode::ExternalOnly;
  GnssStatus Status = GnssStatus::ConnectedExternal;

  GnssData ReadGnss() override {
    const auto newestSample = Model ? Model->NewestMeasurement() : std::nullopt;
    return newestSample ? FixAt(newestSample->Location, newestSample->Time, Model->NoiseMetres()) : Fix;
  }
  static GnssData FixAt(const GeoCoordinate& place, UtcTime time, double accuracy = 0.02) {
    GnssMetaInfo meta;
    meta.IsValid = meta.IsTrusted = true;
    meta.HorizontalAccuracy = accuracy;
    meta.Gga.FixTime = time - std::chrono::floor<std::chrono::days>(time);
    return {place.Latitude, place.Longitude, place.HasAltitude ? std::optional(place.Altitude) : std::nullopt, meta};
  }
  GnssStatus GetStatus() const override { return Status; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {}; }
  GnssMode GetGnssMode() const override { return Mode; }
};

// Moves the camera to the pose that the simulated tracking reports.
struct Tracking : Component {
  std::unique_ptr<SimulatedAr> Ar;
  void OnEveryFrame() override {
    if (!Ar) return;
    Ar->Update();
    Object().SetPosition(Ar->CameraPose().Position);
    Object().SetRotation(Ar->CameraPose().Rotation);
  }
};

class WalkTest : public PlomTest {
 protected:
  explicit WalkTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS) : PlomTest(maxClockPauseSeconds) {
    CameraObject = SceneObject::Create("Camera");
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    CurrentPhone().Ar = std::make_shared<TestAr>();
    SceneObject::Create("Tracking")->Add<TrackingWatch>();
    Location = &SceneObject::Create("Location")->Add<UserLocationManager>();
    Time = &RoutineHost->Object().Add<TestNtpProvider>();
    Gnss = &RoutineHost->Object().Add<Receiver>();
    Session->SetProperty("ActiveCompany", std::make_shared<const CompanyViewModel>());
    Scene = &BuildScene();
    PoseBuffer = std::make_shared<UserPositionAndRotationBuffer>(&*Time);
    PoseBuffer->StartBuffering();
    PoseHistory = std::make_shared<TimeMachine>(PoseBuffer);
    RoutineHost->Object().Add<PhoneLocator>().Init(&*Time, PoseHistory, Antenna);
  }

  // Starts a walk by a scenario, which has the site, the path, and the errors of tracking and receiver. At first, the
  // scene is in the right place.
  void BeginWalk(std::string_view scenario) {
    const TemporaryFolder folder;
    const Scenario parsedScenario(folder.Write("walk.scenario", scenario));
    Phone.Permissions->GrantedPermissions = {"CAMERA"};
    Walk = std::make_shared<SimulatedWalk>(parsedScenario);
    if (const FileLine* receiverLine = parsedScenario.FindLastLine("gnss"))
      Gnss->Model.emplace(Walk, parsedScenario, "gnss", SensorModel::ReadTraits(*receiverLine, 1));
    auto& tracking = CameraObject->GetOrAdd<Tracking>();
    tracking.Ar = std::make_unique<SimulatedAr>(Walk, Phone.Permissions, parsedScenario);
    tracking.Ar->Start();
    Rig.RunFrames(2);
    Location->UpdateOriginLocation(Walk->SiteOrigin().IgnoreAltitude());
    const Vector3 originInWorld = WorldPositionOf(Vector3(0));
    Scene->RotateSceneRootAround(Vector3(0), UP, ExpectedSceneHeading() - Scene->GetSceneRootRotation());
    Scene->SetSceneRootHorizontalPosition(originInWorld);
  }

  // Returns the world position at which the camera sees a point of the site. The point is in metres to the east, up and
  // north of the site's origin.
  Vector3 WorldPositionOf(const Vector3& place) const {
    const TruePose truePose = Walk->CurrentPose();
    return CameraObject->Position() +
           CameraObject->Rotation() * (glm::inverse(truePose.Rotation()) * (place - truePose.Position));
  }
  // The yaw that the scene's root should have.
  float ExpectedSceneHeading() const { return CameraObject->Euler().y - Walk->CurrentPose().HeadingDegrees; }
  float HeadingError() const { return std::remainder(Scene->GetSceneRootRotation() - ExpectedSceneHeading(), 360.0f); }

  Ref<SceneObject> CameraObject;
  Ref<UserLocationManager> Location;
  Ref<TestNtpProvider> Time;
  Ref<Receiver> Gnss;
  Ref<SceneManager> Scene;
  std::shared_ptr<UserPositionAndRotationBuffer> PoseBuffer;
  std::shared_ptr<TimeMachine> PoseHistory;
  const std::shared_ptr<AntennaOffsetDetector> Antenna = std::make_shared<AntennaOffsetDetector>();
  std::shared_ptr<SimulatedWalk> Walk;
};

}  // namespace plom
