/*
 * Runs the capture menu against a fake AR session with a single triangle, and checks the
 * coordinate, heading and OBJ file of the scan that the menu stores. The fixture starts a scan, so
 * each test body begins in the state ModelCapture with meshing on. Most tests then call
 * StopModelCapture() and wait for VideosHistory before they read Recordings(). If nothing can be
 * stored, the menu must return to StartScreen with a notification instead.
 */
#include "DemoSceneTest.h"
#include "Localisation.h"
#include "PositionAccuracyManager.h"
#include "RealityCaptureMenuController.h"
#include "TestAr.h"

namespace plom {
namespace {

struct ScanningAr : TestAr {
  bool IsScanning = false;
  void SetMeshingEnabled(bool enabled) override { IsScanning = enabled; }
  bool IsMeshingSupported() const override { return true; }
  // The triangle spans x 1 to 3 and z 2 to 4 at y -1, so the middle of its bounds is (2, -1, 3).
  // The tests expect the scan's coordinate there, not at the mean of the vertices, where x would
  // be 1.67. Without meshing there are no chunks, which is how tests simulate an empty scan or
  // lost tracking data.
  std::vector<ArMeshChunk> Meshes() const override {
    if (!IsScanning) return {};
    return {{Guid::New(), {{1, -1, 2}, {1, -1, 4}, {3, -1, 2}}, {0, 1, 2}}};
  }
};

class ScanTest : public DemoSceneTest {
 protected:
  ScanTest() {
    CurrentPhone().Ar = Ar;
    SceneObject::Create("ArSessionOrigin");
    Menu = Instantiate(&BuildRealityCaptureMenu, "Menu")->Get<RealityCaptureMenuController>();
    Menu->Initialize(&Scene->GetEllipsoid(), CaptureServices.RealityCapturesUploadHistory, GnssMode::ExternalOnly,
                     &*Receiver, std::make_shared<StoredBooleanData>(true));
    StartScan();
  }
  // The ASSERT macros return from the function, which a constructor does not allow, so these steps
  // need a void method of their own. If one of them fails, googletest does not run the test body.
  void StartScan() {
    ASSERT_TRUE(WaitForState(RealityCaptureState::StartScreen));
    Menu->StartModelCapture();
    ASSERT_TRUE(WaitForState(RealityCaptureState::ModelCapture));
  }
  // Menu states change while frames run, so a test has to wait for them here. The result is false
  // when the limit is reached, so callers must check it.
  bool WaitForState(RealityCaptureState state) {
    return Rig.RunUntil([&] { return Menu->State() == state; }, 5);
  }
  std::vector<CapturePtr> Recordings() const { return CaptureServices.RealityCapturesUploadHistory->GetHistory(); }

  const std::shared_ptr<ScanningAr> Ar = std::make_shared<ScanningAr>();
  const RealityCaptureEntryPoint CaptureServices{SessionProperties()};
  Ref<RealityCaptureMenuController> Menu;
};

TEST_F(ScanTest, DoubleTapOnStopStoresOneScan) {
  // No frame runs between the two taps, so the second one arrives while the menu is still handling
  // the first. It must neither store a second scan nor report an error.
  for (int tap = 0; tap < 2; ++tap) Menu->StopModelCapture();
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  EXPECT_TRUE(Notifications->Texts.empty()) << Notifications->LastText();
  ASSERT_EQ(Recordings().size(), 1u);
  const auto& registration =
      dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recordings().front()->Registration);
  EXPECT_EQ(registration.Coordinate.Time, "00:00:00");
  EXPECT_LT(DistanceBetween(LocationManager->GetLocation({2, -1, 3}),
                            {registration.Coordinate.Latitude, registration.Coordinate.Longitude}),
            0.01);
  EXPECT_TRUE(ReadFile(Recordings().front()->FilePath).starts_with("g Scan\nv "));
}

TEST_F(ScanTest, ScanAltitudeComesFromFix) {
  SetFix(0, 0, 50);
  // If the scene's height were used, the altitude would be wrong by 0.5, far more than the
  // tolerance of 0.01.
  Scene->LiftEllipsoidalRoot(0.5f);  // the scene's height must not be used for the scan
  Menu->StopModelCapture();
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  const auto& registration =
      dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recordings().front()->Registration);
  EXPECT_NEAR(registration.Coordinate.Altitude, 50 - 1, 0.01);  // the scan is one metre below the phone
}

TEST_F(ScanTest, StoresGnssPositionIfSceneIsUnreliable) {
  // The fixture chose ExternalOnly, so the menu is initialised again to make it use the phone's
  // own GNSS.
  Menu->Initialize(&Scene->GetEllipsoid(), CaptureServices.RealityCapturesUploadHistory, GnssMode::Internal, &*Receiver,
                   std::make_shared<StoredBooleanData>(true));
  auto& accuracyManager = RoutineHost->Object().Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only this test decides if the scene is reliable
  accuracyManager.MarkSceneReliable();
  accuracyManager.MarkPositionUncertain();
  // The fix is 250 metres north of the place where the scene has the phone. The middle of the
  // triangle therefore moves from z 3 to z 253, and a position taken from the scene would miss by
  // 250 metres.
  SetFix(0, 250, 50, 4);
  Menu->StopModelCapture();
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  const auto& registration =
      dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recordings().front()->Registration);
  EXPECT_LT(DistanceBetween(LocationManager->GetLocation({2, -1, 253}),
                            {registration.Coordinate.Latitude, registration.Coordinate.Longitude}),
            0.1);
}

// The user scans without a calibration, while the scene's heading is wrong by 70 degrees. The scan must use the
// compass. If the user calibrates later, the stored scan is corrected, unless it was already uploaded.
TEST_F(ScanTest, UsesCompassHeadingUntilCalibrated) {
  auto& compass = RoutineHost->Object().Add<TestCompass>();
  auto& accuracyManager = RoutineHost->Object().Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only this test decides if the scene is reliable
  accuracyManager.MarkSceneReliable();
  accuracyManager.MarkSceneUncertain();
  SetFix(0, 0, 50);
  compass.Heading = 70;
  Menu->StopModelCapture();
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  const CapturePtr scan = Recordings().front();
  // This reference stays bound to one object, so the later correction is seen here only because it
  // changes the registration in place.
  const auto& registration = dynamic_cast<const RealityCaptureModelCreateViewModel&>(*scan->Registration);
  const auto expectScanHeading = [&](float degrees) {
    EXPECT_NEAR(registration.Coordinate.Azimuth, degrees, 0.01);
    // The heading turns the whole scan around the phone, so both the pivot and the vertices move.
    // The first vertex is written relative to the pivot: (1, -1, 2) minus (2, -1, 3) is (-1, 0,
    // -1).
    const Vector3 scanPivot = FromEuler({0, degrees, 0}) * Vector3(2, 0, 3),
                  firstVertex = FromEuler({0, degrees, 0}) * Vector3(-1, 0, -1);
    EXPECT_LT(DistanceBetween(LocationManager->GetLocation(scanPivot),
                              {registration.Coordinate.Latitude, registration.Coordinate.Longitude}),
              0.01);
    std::istringstream objFile(ReadFile(scan->FilePath));
    std::string ignoredText;
    Vector3 writtenVertex;  // east, up, south
    // Skips the three words "g", "Scan" and "v" to reach the numbers of the first vertex. With
    // heading 0 these are -1, 0 and 1, because the file's third axis points south.
    objFile >> ignoredText >> ignoredText >> ignoredText >> writtenVertex.x >> writtenVertex.y >> writtenVertex.z;
    EXPECT_LT(glm::distance(writtenVertex, Vector3(firstVertex.x, firstVertex.y, -firstVertex.z)), 1e-3f) << degrees;
  };
  expectScanHeading(70);
  // The file is made an hour old before its time is read. Otherwise the time of the corrected file
  // could be too close to the original to reveal a change.
  std::filesystem::last_write_time(scan->FilePath,
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  const UtcTime scanTime = scan->CreationTime();
  scan->UploadingState = UploadingState::InProgress;  // simulates a slow upload
  // The correction must not depend on the menu, which the user may have closed before calibrating.
  DestroyNow(Ref<SceneObject>(&Menu->Object()));
  accuracyManager.MarkSceneReliable();
  Wait(0.3);
  // The correction had to wait for the upload to end. Two frames must now be enough to apply it.
  scan->UploadingState = UploadingState::Failed;
  Rig.RunFrames(2);
  expectScanHeading(0);
  EXPECT_EQ(scan->CreationTime(), scanTime);  // the list shows this time, so it must not change
}

// When a call comes in, the application must finish the scan, because tracking may lose the scanned data during the
// call.
TEST_F(ScanTest, PhoneCallFinishesScan) {
  // Closing the menu must not end a running scan by itself. The pause that follows must also leave
  // no confirmation dialog open.
  Menu->CloseMenu();
  Rig.Wait(1);
  ASSERT_EQ(Menu->State(), RealityCaptureState::ModelCapture);
  Menu->OnPause(true);
  EXPECT_FALSE(Menu->HistoryPanel->ConfirmationDialog->Object().IsActive());
  Rig.RunFrames(2);
  // From here on the fake returns no mesh, as if tracking had lost it. The scan is stored only if
  // its mesh was collected in the two frames after the pause.
  Ar->IsScanning = false;
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  EXPECT_EQ(Recordings().size(), 1u);
  EXPECT_EQ(Notifications->LastText(), Localise("RealityCapture/recording_ended"));
}

TEST_F(ScanTest, ScanDoesNotStartWithFullDisk) {
  Menu->StopModelCapture();
  ASSERT_TRUE(WaitForState(RealityCaptureState::VideosHistory));
  Menu->HideHistory();
  ASSERT_TRUE(WaitForState(RealityCaptureState::StartScreen));
  // No disk has this much free space, so the check before a scan must fail. The fixture's own scan
  // had to be finished first, because a new one starts from StartScreen.
  Menu->Object().Get<SceneVideoRecorder>()->MinFreeBytes = std::numeric_limits<std::uintmax_t>::max();
  Menu->StartModelCapture();
  Rig.Wait(1);
  EXPECT_EQ(Notifications->LastText(), Localise("RealityCapture/recording_failed"));
  EXPECT_EQ(Menu->State(), RealityCaptureState::StartScreen);
  EXPECT_FALSE(Ar->IsScanning);
}

TEST_F(ScanTest, ReportsEmptyScan) {
  Ar->IsScanning = false;
  Menu->StopModelCapture();
  // No frame has run since the stop, so the message must come from StopModelCapture() itself.
  EXPECT_EQ(Notifications->LastText(), Localise("RealityCapture/nothing_scanned"));
  EXPECT_TRUE(WaitForState(RealityCaptureState::StartScreen));
}

TEST_F(ScanTest, ReportsFailureToSaveModel) {
  // Without its folder the model file cannot be written. The failed scan must leave neither an
  // entry in the history nor its object in the scene.
  std::filesystem::remove_all(Phone.System->Folder.Path);
  Menu->StopModelCapture();
  EXPECT_EQ(Notifications->LastText(), Localise("RealityCapture/recording_failed"));
  EXPECT_TRUE(WaitForState(RealityCaptureState::StartScreen));
  EXPECT_TRUE(Recordings().empty());
  EXPECT_FALSE(FindObject("DynamicObjects")->FindChild("Scan"));
}

}  // namespace
}  // namespace plom
