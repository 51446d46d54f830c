#include "DemoSceneTest.h"
#include "Localisation.h"
#include "PositionAccuracyManager.h"
#include "RealityCaptureMenuController.h"
#include "TestAr.h"

namespace plom {
namespace {

struct ScanningAr : TestAr {
  bool IsScanning = false;
  void SetMeshing(bool enabled) override { IsScanning = enabled; }
  bool IsMeshingSupported() const override { return true; }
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
    Menu->Initialize(&Scene->GetEllipsoid(), Entry.RealityCapturesUploadHistory, GnssMode::ExternalOnly, &*Receiver,
                     std::make_shared<StoredBooleanData>(true));
    Scan();
  }
  void Scan() {
    ASSERT_TRUE(Reaches(RealityCaptureState::StartScreen));
    Menu->StartModelCapture();
    ASSERT_TRUE(Reaches(RealityCaptureState::ModelCapture));
  }
  bool Reaches(RealityCaptureState state) {
    return Rig.RunUntil([&] { return Menu->State() == state; }, 5);
  }
  std::vector<CapturePtr> Recorded() const { return Entry.RealityCapturesUploadHistory->GetHistory(); }

  const std::shared_ptr<ScanningAr> Ar = std::make_shared<ScanningAr>();
  const RealityCaptureEntryPoint Entry{SessionProperties()};
  Ref<RealityCaptureMenuController> Menu;
};

TEST_F(ScanTest, BecomesOneModelHoweverOftenTheButtonIsTapped) {
  for (int tap = 0; tap < 2; ++tap) Menu->StopModelCapture();
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  EXPECT_TRUE(Notices->Texts.empty()) << Notices->Last();
  ASSERT_EQ(Recorded().size(), 1u);
  const auto& body = dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recorded().front()->Registration);
  EXPECT_EQ(body.Coordinate.Time, "00:00:00");
  EXPECT_LT(Between(Location->GetLocation({2, -1, 3}), {body.Coordinate.Latitude, body.Coordinate.Longitude}), 0.01);
  EXPECT_TRUE(ReadFile(Recorded().front()->FilePath).starts_with("g Scan\nv "));
}

TEST_F(ScanTest, HasTheHeightOfTheFixHoweverTheSceneStands) {
  SetFix(0, 0, 50);
  Scene->LiftEllipsoidalRoot(0.5f);  // the receiver's heights were switched off
  Menu->StopModelCapture();
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  const auto& body = dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recorded().front()->Registration);
  EXPECT_NEAR(body.Coordinate.Altitude, 50 - 1, 0.01);  // it lies a metre below the phone
}

TEST_F(ScanTest, LiesWhereThePhoneIsSureToBeWhileNobodyVouchesForTheScene) {
  Menu->Initialize(&Scene->GetEllipsoid(), Entry.RealityCapturesUploadHistory, GnssMode::Internal, &*Receiver,
                   std::make_shared<StoredBooleanData>(true));
  auto& accuracy = Owner->Object().Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // it is told, and judges nothing
  accuracy.MarkSceneReliable();
  accuracy.MarkPositionUncertain();
  SetFix(0, 250, 50, 4);
  Menu->StopModelCapture();
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  const auto& body = dynamic_cast<const RealityCaptureModelCreateViewModel&>(*Recorded().front()->Registration);
  EXPECT_LT(Between(Location->GetLocation({2, -1, 253}), {body.Coordinate.Latitude, body.Coordinate.Longitude}), 0.1);
}

// At the next open trench he does not calibrate: for a scan he needs no pipes. The scene is turned by 70 degrees. What
// he calibrates afterwards counts, as long as the scan waits on the phone.
TEST_F(ScanTest, LiesAsTheCompassTellsUntilSomebodyVouchesForTheScene) {
  auto& compass = Owner->Object().Add<TestCompass>();
  auto& accuracy = Owner->Object().Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // it is told, and judges nothing
  accuracy.MarkSceneReliable();
  accuracy.MarkSceneUncertain();
  SetFix(0, 0, 50);
  compass.Heading = 70;
  Menu->StopModelCapture();
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  const CapturePtr scan = Recorded().front();
  const auto& body = dynamic_cast<const RealityCaptureModelCreateViewModel&>(*scan->Registration);
  const auto expectTurnedBy = [&](float degrees) {
    EXPECT_NEAR(body.Coordinate.Azimuth, degrees, 0.01);
    const Vector3 way = FromEuler({0, degrees, 0}) * Vector3(2, 0, 3),
                  corner = FromEuler({0, degrees, 0}) * Vector3(-1, 0, -1);
    EXPECT_LT(Between(Location->GetLocation(way), {body.Coordinate.Latitude, body.Coordinate.Longitude}), 0.01);
    std::istringstream model(ReadFile(scan->FilePath));
    std::string word;
    Vector3 first;  // east, up, south
    model >> word >> word >> word >> first.x >> first.y >> first.z;
    EXPECT_LT(glm::distance(first, Vector3(corner.x, corner.y, -corner.z)), 1e-3f) << degrees;
  };
  expectTurnedBy(70);
  std::filesystem::last_write_time(scan->FilePath,
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  const UtcTime made = scan->CreationTime();
  scan->UploadingState = UploadingState::InProgress;  // he has sent it where the network is weak
  DestroyNow(Ref<SceneObject>(&Menu->Object()));
  accuracy.MarkSceneReliable();
  Wait(0.3);
  scan->UploadingState = UploadingState::Failed;
  Rig.RunFrames(2);
  expectTurnedBy(0);
  EXPECT_EQ(scan->CreationTime(), made);  // by which he tells his scans apart
}

// Afterwards tracking may begin anew, and know nothing of what it saw.
TEST_F(ScanTest, IsKeptWhenACallComesWhateverItsUserIsAsked) {
  Menu->CloseMenu();
  Rig.Wait(1);
  ASSERT_EQ(Menu->State(), RealityCaptureState::ModelCapture);
  Menu->OnPause(true);
  EXPECT_FALSE(Menu->History->ConfirmationDialog->Object().IsActive());
  Rig.RunFrames(2);
  Ar->IsScanning = false;
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  EXPECT_EQ(Recorded().size(), 1u);
  EXPECT_EQ(Notices->Last(), Localise("RealityCapture/recording_ended"));
}

TEST_F(ScanTest, DoesNotBeginWithoutRoomForIt) {
  Menu->StopModelCapture();
  ASSERT_TRUE(Reaches(RealityCaptureState::VideosHistory));
  Menu->HideHistory();
  ASSERT_TRUE(Reaches(RealityCaptureState::StartScreen));
  Menu->Object().Get<SceneVideoRecorder>()->MinFreeBytes = std::numeric_limits<std::uintmax_t>::max();
  Menu->StartModelCapture();
  Rig.Wait(1);
  EXPECT_EQ(Notices->Last(), Localise("RealityCapture/recording_failed"));
  EXPECT_EQ(Menu->State(), RealityCaptureState::StartScreen);
  EXPECT_FALSE(Ar->IsScanning);
}

TEST_F(ScanTest, TellsWhenThePhoneHasSeenNothing) {
  Ar->IsScanning = false;
  Menu->StopModelCapture();
  EXPECT_EQ(Notices->Last(), Localise("RealityCapture/nothing_scanned"));
  EXPECT_TRUE(Reaches(RealityCaptureState::StartScreen));
}

TEST_F(ScanTest, TellsWhenTheModelCannotBeKept) {
  std::filesystem::remove_all(Phone.System->Folder.Path);
  Menu->StopModelCapture();
  EXPECT_EQ(Notices->Last(), Localise("RealityCapture/recording_failed"));
  EXPECT_TRUE(Reaches(RealityCaptureState::StartScreen));
  EXPECT_TRUE(Recorded().empty());
  EXPECT_FALSE(FindObject("DynamicObjects")->FindChild("Scan"));
}

}  // namespace
}  // namespace plom
