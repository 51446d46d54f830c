/*
 * Checks the phone simulator from scenario text through to what an application would observe. Most
 * tests write a small scenario or script into a temporary folder, build the simulated object from
 * it, let simulated time pass through a TestRig and compare the results with numbers worked out by
 * hand from the text. The tracking tests connect the phone's Update to the rig's frames, so the
 * phone follows its walk only while the rig runs. The script tests instead start the whole program
 * through RunScript, with a fixed scene, and judge it by its exit code, its error output and the
 * files it leaves behind.
 */
#include <gtest/gtest.h>

#include <thread>

#include "Files.h"
#include "Jobs.h"
#include "Mp4Recorder.h"
#include "Phone.h"
#include "Runner.h"
#include "ScreenPictures.h"
#include "Script.h"
#include "SimulatedPhone.h"
#include "SimulatedSound.h"
#include "TemporaryFolder.h"
#include "TestRig.h"
#include "Text.h"
#include "Widgets.h"

namespace plom {
namespace {

// Treats the message as a path and keeps what follows its last slash, so
// "/some/folder/a.scenario:2: ..." becomes "a.scenario:2: ...". This makes the result independent
// of the temporary folder. An expected message must therefore contain no slash itself, or its
// beginning would be cut off too.
std::string ErrorMessageOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::exception& error) {
    return std::filesystem::path(error.what()).filename();
  }
  return "no error";
}

TEST(Scenario, ErrorsContainLineAndReason) {
  const TemporaryFolder folder;
  const std::vector<std::pair<std::string, std::string>> cases{
      {"site 51 0\nhuose 1 2",
       "a.scenario:2: expected one of site, slope, hill, house, table, hedge, trench, kerb, walk, ar-drift, screen, "
       "gnss, location, compass, extras, direct, accessory, silence, daylight, hand, floors, not \"huose\"."},
      {"site north", "a.scenario:1: expected a latitude, a number, not \"north\"."},
      {"# empty\n\nsite 95 0", "a.scenario:3: Latitude should be in range [-90;90]"},
      {"walk 1 0 0 0\nwalk 1 0 0 0", "a.scenario:2: expected a later time than in the line before."},
      {"walk 1 0 0 \"x", "a.scenario:1: the text in quotes has no end."},
  };
  // Reading the scenario and building the walk both happen inside the lambda, so an error from
  // either step is caught.
  for (const auto& [scenario, expectedError] : cases)
    EXPECT_EQ(
        ErrorMessageOf([&, scenario = scenario] { SimulatedWalk(Scenario(folder.Write("a.scenario", scenario))); }),
        expectedError);
}

TEST(SimulatedWalk, InterpolatesBetweenWaypoints) {
  TestRig rig;
  const TemporaryFolder folder;
  const SimulatedWalk walk(Scenario(folder.Write("a", "site 51.5 -0.12 40\nwalk 0 0 0 350\nwalk 10 10 20 10 5")));
  // Halfway in time between the waypoints at 0 s and 10 s, so east is 5 and north is 10. Position
  // is ordered east, height, north, and the phone is held 1.5 m above the ground.
  const TruePose poseAtMiddle = walk.ScenarioPoseAt(5);
  EXPECT_EQ(poseAtMiddle.Position, Vector3(5, 1.5f, 10));
  // The heading goes from 350 to 10 by the short way. A plain average would give 180. The
  // remainder accepts both 0 and 360 as north.
  EXPECT_NEAR(std::remainder(poseAtMiddle.HeadingDegrees, 360.0f), 0, 1e-3);  // interpolated across north
  // After the last waypoint the phone stays where the walk ended.
  EXPECT_EQ(walk.ScenarioPoseAt(99).Position.x, 10);
  // 100 m north adds 100 / 111249 of a degree to the latitude of the site. The tolerance of 1e-6
  // degrees is about 0.1 m on the ground.
  EXPECT_NEAR(walk.ToGeo({0, 1.5f, 100}).Latitude, 51.5 + 100 / 111249.0, 1e-6);
  // The site's altitude of 40 m plus the phone's height of 1.5 m.
  EXPECT_NEAR(walk.ToGeo({0, 1.5f, 0}).Altitude, 41.5, 1e-3);
}

TEST(SimulatedWalk, InterpolatesPosesBetweenFrames) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedWalk walk(Scenario(folder.Write("a", "")));
  // Moves the clock first and then places the phone, so that each pose belongs to a known moment.
  // An east of 0 gives heading 350 and an east of 1 gives 370, which again crosses north.
  const auto placePhoneAfter = [&](double seconds, float east) {
    rig.AdvanceWithoutFrames(seconds);
    walk.PlacePhone({{east, 1.5f, 0}, 350 + 20 * east});
  };
  placePhoneAfter(0, 0);
  placePhoneAfter(0.06, 1);
  // The poses are 0.06 s apart, so 0.03 s ago is exactly halfway: east 0.5 and heading 360.
  EXPECT_NEAR(walk.PoseSecondsAgo(0.03).Position.x, 0.5, 1e-3);
  EXPECT_NEAR(std::remainder(walk.PoseSecondsAgo(0.03).HeadingDegrees, 360.0f), 0, 0.1);
  placePhoneAfter(5, 9);  // poses that are 5 s apart are not interpolated
  // The moment asked for lies between the poses at east 1 and east 9. Because the gap is too long,
  // the older pose is returned unchanged instead of a point on the line between them.
  EXPECT_EQ(walk.PoseSecondsAgo(0.03).Position.x, 1);
  EXPECT_EQ(walk.CurrentPose().Position.x, 9);
}

TEST(SimulatedWalk, HandMovementTiltsPhoneAtRest) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedWalk walk(Scenario(folder.Write("a", "hand 5 0.5 20")));
  walk.PlacePhone({{0, 1.5f, 0}, 90, 10});
  float minPitch = 90, lastPitch = 0, maxRoll = 0;
  int feetLookCount = 0;
  for (int i = 0; i < 60 * 30; ++i) {
    rig.RunFrames();
    const TruePose pose = walk.CurrentPose();
    // Counts only the frame in which the pitch rises past 95 degrees, so a look at the feet that
    // lasts many frames counts once. This needs lastPitch to be updated after the comparison.
    feetLookCount += pose.PitchDegrees > 95 && lastPitch <= 95;
    lastPitch = pose.PitchDegrees;
    minPitch = std::min(minPitch, pose.PitchDegrees);
    maxRoll = std::max(maxRoll, std::abs(pose.RollDegrees));
    EXPECT_NEAR(pose.HeadingDegrees, 90, 0.6);
  }
  EXPECT_EQ(feetLookCount, 3);
  // The resting pitch of 10 less the 0.5 from the hand line.
  EXPECT_NEAR(minPitch, 9.5, 0.3);
  EXPECT_GT(maxRoll, 3);
  EXPECT_LT(maxRoll, 5.6);
  // The steady pose leaves out the hand movement, so it is exactly the pose that was placed and
  // can be compared without a tolerance.
  EXPECT_EQ(walk.CurrentSteadyPose().PitchDegrees, 10);
}

TEST(SimulatedAr, PosesAreRelativeToTrackingStart) {
  // The walk starts away from zero and faces east, so that a pose reported in the walk's own
  // coordinates would fail the test. The phone rests for 5 s and then walks 10 m east, which is
  // straight ahead and so becomes z = 10 in tracking coordinates.
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(folder.Write("a", "walk 0 100 100 90\nwalk 5 100 100 90\nwalk 15 110 100 90")),
                       folder.Path, "", false);
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  int planeChangeCount = 0;
  const auto planeSubscription = phone.Ar->PlanesChanged.Subscribe([&] { ++planeChangeCount; });
  phone.Ar->Start();
  // Long enough for tracking to begin, but too short for a plane to be found. The next wait brings
  // the time to 16.2 s, past the end of the walk at 15 s.
  rig.Wait(1.2);
  EXPECT_EQ(phone.Ar->State(), ArTrackingState::SessionTracking);
  EXPECT_TRUE(phone.Ar->Planes().empty());
  rig.Wait(15);
  EXPECT_LT(glm::distance(phone.Ar->CameraPose().Position, Vector3(0, 0, 10)), 1e-3f);  // 10 m ahead of the start
  EXPECT_GT(planeChangeCount, 3);
  const auto groundHits = phone.Ar->CastRay({0, 0, 10}, {0, -1, 1});
  ASSERT_EQ(groundHits.size(), 1u);
  // Tracking heights count from the phone's position at the start, which is 1.5 m above the
  // ground, so the ground lies at -1.5.
  EXPECT_NEAR(groundHits[0].HitPose.Position.y, -1.5, 1e-4);
  int meshChangeCount = 0;
  const auto meshSubscription = phone.Ar->MeshesChanged.Subscribe([&] { ++meshChangeCount; });
  phone.Ar->SetMeshingEnabled(true);  // the next frame already scans the ground near the phone
  rig.RunFrames();
  EXPECT_EQ(meshChangeCount, 1);
}

TEST(SimulatedAr, RegainsTruePoseUnlessOriginChanges) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(folder.Write("a", "walk 0 0 0 0")), folder.Path, "", false);
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  int originChangeCount = 0;
  const auto originSubscription = phone.Ar->OriginChanged.Subscribe([&] { ++originChangeCount; });
  phone.Ar->Start();
  const auto isTracking = [&] { return phone.Ar->State() == ArTrackingState::SessionTracking; };
  ASSERT_TRUE(rig.RunUntil(isTracking, 5));
  phone.Ar->SetTrackingLoss(ArNotTrackingReason::InsufficientLight);
  rig.RunFrames();
  EXPECT_EQ(phone.Ar->State(), ArTrackingState::Limited);
  EXPECT_EQ(phone.Ar->NotTrackingReason(), ArNotTrackingReason::InsufficientLight);

  // The phone moves while tracking is lost. Once tracking returns, the reported position must jump
  // to the true one, (5, 0, 0), without an OriginChanged event.
  phone.Walk->PlacePhone({{5, 1.5f, 0}, 90});
  phone.Ar->SetTrackingLoss(ArNotTrackingReason::None);
  rig.RunFrames();
  EXPECT_EQ(phone.Ar->State(), ArTrackingState::SessionTracking);
  EXPECT_LT(glm::distance(phone.Ar->CameraPose().Position, Vector3(5, 0, 0)), 1e-4f);
  EXPECT_EQ(originChangeCount, 0);

  phone.Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  rig.RunFrames();
  phone.Walk->PlacePhone({{5, 1.5f, 9}, 180});
  // Called while tracking is still lost. The phone has really moved 9 m north and turned to 180,
  // but the new origin is chosen so that the reported pose continues from the last one. The
  // application learns of the break only from the OriginChanged event.
  phone.Ar->ChangeOrigin();
  rig.RunFrames();
  EXPECT_EQ(originChangeCount, 1);
  EXPECT_EQ(phone.Ar->NotTrackingReason(), ArNotTrackingReason::Initializing);
  EXPECT_LT(glm::distance(phone.Ar->CameraPose().Position, Vector3(5, 0, 0)), 1e-4f);
  // The reported heading is still the one from before tracking was lost, although the phone has turned.
  EXPECT_LT(glm::distance(phone.Ar->CameraPose().Rotation * FORWARD, Vector3(1, 0, 0)), 1e-4f);
  EXPECT_TRUE(rig.RunUntil(isTracking, 5));
}

TEST(SimulatedAr, DetectsTableAndWall) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(folder.Write("a", "walk 0 100 100 90\ntable 99 99 2 2 0.75\nhouse 103 90 10 20 6")),
                       folder.Path, "", false);
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  phone.Ar->Start();
  rig.Wait(4);
  // Position zero is where tracking started, 1.5 m above the ground. The table reaches from 99 to
  // 101 in both directions, so it is under the phone at (100, 100), and its top is 1.5 - 0.75 =
  // 0.75 m below.
  const auto hitsBelow = phone.Ar->CastRay({}, {0, -1, 0});
  ASSERT_EQ(hitsBelow.size(), 2u);
  EXPECT_NEAR(hitsBelow[0].DistanceMetres, 0.75, 1e-4);  // nearest first
  EXPECT_NEAR(hitsBelow[1].DistanceMetres, 1.5, 1e-4);
  const auto hitsAhead = phone.Ar->CastRay({}, {0, 0, 1});  // the wall is in front of the phone
  ASSERT_EQ(hitsAhead.size(), 1u);
  // The house begins at east 103, and the phone looks east from 100, so the wall is 3 m ahead.
  EXPECT_NEAR(hitsAhead[0].HitPose.Position.z, 3, 1e-4);
}

TEST(SimulatedAr, DetectsSlopeAndTrench) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(folder.Write("a", "slope 0.1 0\ntrench 3 -1 2 2 1.2 1 0.2")), folder.Path, "", false);
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  phone.Walk->PlacePhone({{0, 1.5f, 0}});
  phone.Ar->Start();
  rig.Wait(5);
  const auto hitDistancesAt = [&](float east) {
    std::vector<float> hitDistances;
    for (const ArHit& hit : phone.Ar->CastRay({east, 0, 0.5f}, -UP)) hitDistances.push_back(hit.DistanceMetres);
    return hitDistances;
  };
  ASSERT_EQ(hitDistancesAt(-3.5f).size(), 1u);
  // The slope rises 0.1 m per metre to the east. At -3.5 the ground is 0.35 m lower than at the
  // start, which gives 1.5 + 0.35; at 3.5 it is 0.35 m higher, which gives 1.15.
  EXPECT_NEAR(hitDistancesAt(-3.5f)[0], 1.85f, 1e-3);
  ASSERT_EQ(hitDistancesAt(3.5f).size(), 2u);  // the street above the trench, and the trench's floor
  EXPECT_NEAR(hitDistancesAt(3.5f)[0], 1.15f, 1e-3);
  // The floor is level, 1.2 m below the street at the middle of the trench. There, at east 4, the
  // street is 0.4 m high, so the distance is 1.5 - 0.4 + 1.2 = 2.3.
  EXPECT_NEAR(hitDistancesAt(3.5f)[1], 2.3f, 1e-3);
}

TEST(SimulatedAr, DetectsUnevenGroundOnlyInView) {
  TestRig rig;
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(folder.Write("a", "walk 0 0 0 0 30\nfloors 0.05")), folder.Path, "", false);
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  phone.Ar->Start();
  rig.Wait(5);
  const auto isGroundDetected = [&](float ahead) { return !phone.Ar->CastRay({0, 0, ahead}, -UP).empty(); };
  EXPECT_TRUE(isGroundDetected(0));
  EXPECT_TRUE(isGroundDetected(3));
  // The phone looks north and 30 degrees down, so the ground 3 m behind it has not been seen. It
  // is detected only after the phone has been turned to 180.
  EXPECT_FALSE(isGroundDetected(-3));
  phone.Walk->PlacePhone({{0, 1.5f, 0}, 180, 30});
  rig.Wait(2);
  ASSERT_TRUE(isGroundDetected(-3));
  const float heightAboveGround = phone.Ar->CastRay({0, 0, -3}, -UP)[0].DistanceMetres;
  EXPECT_NEAR(heightAboveGround, 1.5f, 0.05f);
  // Exactly 1.5 would mean that the ground was detected as flat, without the unevenness of up to
  // 0.05 m.
  EXPECT_NE(heightAboveGround, 1.5f);
}

// Also tests the drifted camera position, and that the true altitude does not drift.
TEST(SimulatedAr, DetectedGroundDriftsWithCamera) {
  TestRig rig;
  const TemporaryFolder folder;
  // The slope lifts the phone by 36 * 0.1 = 3.6 m. A height drift of 0.01 for each metre adds
  // 0.36, which gives 3.96. A heading drift of 10 degrees for each metre adds up to 360 over 36 m,
  // so the reported path closes and ends above its start.
  const struct {
    const char* DriftLine;
    Vector3 EndPosition;  // the reported position after a walk of 36 m that rises by 3.6 m
    // In the second case, the heading drifts by 10° for each metre, so tracking reports a circle.
  } cases[]{{"ar-drift 0 0 0.01", {0, 3.96f, 36}}, {"ar-drift 0 10", {0, 3.6f, 0}}};
  for (const auto& [driftLine, endPosition] : cases) {
    SimulatedPhone phone(
        Scenario(folder.Write("a", std::string("slope 0.1 0\nwalk 2 5 0 90\nwalk 38 41 0 90\n") + driftLine)),
        folder.Path, "", false);
    rig.TheEngine().SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
    phone.Ar->Start();
    rig.Wait(40);
    const Vector3 cameraPosition = phone.Ar->CameraPose().Position;
    EXPECT_LT(glm::distance(cameraPosition, endPosition), 0.3f) << driftLine;
    ASSERT_EQ(phone.Ar->CastRay(cameraPosition, -UP).size(), 1u);
    // The detected ground has the same drift as the camera, so the distance between them remains
    // the true 1.5 m.
    EXPECT_NEAR(phone.Ar->CastRay(cameraPosition, -UP)[0].DistanceMetres, 1.5f, 1e-3f);
    // The scenario has no site line, so 46 is the default altitude of the site. The walk ends at
    // east 41, where the slope is 4.1 m high.
    EXPECT_NEAR(phone.Walk->ToGeo(phone.Walk->CurrentPose().Position).Altitude, 46 + 4.1 + 1.5, 1e-2);
  }
}

TEST(KeyStore, OnlyOwnerCanReadKeys) {
  const TemporaryFolder folder;
  const std::string key = FileKeyStore(folder / "keys").Key("token");
  EXPECT_EQ(key.size(), 32u);
  // A second store object on the same folder returns the same key, so the key comes from the file
  // and not from memory.
  EXPECT_EQ(FileKeyStore(folder / "keys").Key("token"), key);
  EXPECT_NE(FileKeyStore(folder / "keys").Key("other"), key);
  const auto filePermissions = std::filesystem::status(folder / "keys/token").permissions();
  // Masks out the owner's rights. Whatever remains would be a right of the group or of others, or
  // a special bit.
  EXPECT_EQ(filePermissions & ~std::filesystem::perms::owner_all, std::filesystem::perms::none);
  EXPECT_THROW(FileKeyStore(folder.Path).Key("../token"), std::invalid_argument);
}

TEST(Mp4Recorder, WritesCompleteFileAndReportsErrors) {
  TestRig rig;
  const TemporaryFolder folder;
  Mp4Recorder recorder;
  recorder.Start(folder / "a.mp4",
                 {.Width = 64, .Height = 32, .SecondsBetweenKeyFrames = 0.5, .SamplesPerSecond = 44100, .Channels = 1});
  const std::vector<std::uint8_t> greyPixels(64 * 32 * 4, 128);
  for (int i = 0; i < 30; ++i) {
    recorder.AddFrame({64, 32, greyPixels}, i / 30.0);
    // 1470 samples are 44100 / 30, exactly the length of one frame, so sound and picture cover the
    // same second.
    recorder.AddSoundSamples(std::vector<float>(1470, 0.1f), i / 30.0);
  }
  std::optional<std::string> errorText;
  // Finishing ends later, through the callback, so the rig has to run until it comes. An empty
  // text means success.
  recorder.Finish([&](const std::string& text) { errorText = text; });
  ASSERT_TRUE(rig.RunUntil([&] { return errorText.has_value(); }));
  EXPECT_EQ(*errorText, "");
  const std::string videoFile = ReadFile(folder / "a.mp4");
  // The "moov" box holds the index of an MP4 file, without which players cannot open it.
  EXPECT_NE(videoFile.find("moov"), std::string::npos);
  EXPECT_THROW(recorder.Start("/nowhere/a.mp4", {.Width = 64, .Height = 32}), std::runtime_error);
  try {
    Mp4Recorder(folder / "none.so").Start(folder / "b.mp4", {.Width = 64, .Height = 32});
    ADD_FAILURE() << "The video has started without its module.";
  } catch (const std::runtime_error& error) {
    EXPECT_TRUE(std::string_view(error.what()).starts_with("The video cannot be recorded: ")) << error.what();
  }
}

TEST(SimulatedSpeaker, MixesSimultaneousSounds) {
  const TemporaryFolder folder;
  const std::string playedSoundFile = folder / "heard";
  // SDL's disk driver writes the sound to a file instead of playing it. SDL reads these variables
  // when it opens the sound device, so they must be set before the speaker is created.
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", playedSoundFile.c_str(), 1);
  setenv("SDL_DISKAUDIODELAY", "1", 1);
  SimulatedSpeaker speaker(true);
  speaker.Play({.Samples = std::vector<float>(30, 0.25f)}, 1, true);
  const int secondPlaybackId = speaker.Play({.Channels = 2, .Samples = std::vector<float>(50, 0.5f)}, 0.5f, true);
  // Each sound alone gives 0.25: 0.25 at volume 1, and 0.5 at volume 0.5. The value 0.5 can
  // therefore appear in the file only where the two are added.
  const float mixedSample = 0.5f;
  const std::string mixedSampleBytes(reinterpret_cast<const char*>(&mixedSample), sizeof(mixedSample));
  // The file may not exist yet, so its existence is checked before it is read.
  while (!std::filesystem::exists(playedSoundFile) ||
         ReadFile(playedSoundFile).find(mixedSampleBytes) == std::string::npos)
    std::this_thread::yield();
  EXPECT_TRUE(speaker.IsPlaying(secondPlaybackId));
  speaker.Stop(secondPlaybackId);
  EXPECT_FALSE(speaker.IsPlaying(secondPlaybackId));
}

// Runs a program with this script, as from the command line.
int RunScript(const TemporaryFolder& folder, const std::string& script,
              const std::function<void(SceneObject& root)>& addObjects = {}) {
  const std::string scriptPath = folder.Write("a.script", script);
  std::vector<std::string> commandLine{"plom",
                                       "--headless",
                                       "--fast",
                                       "--script",
                                       scriptPath,
                                       "--out",
                                       (folder / "out").string(),
                                       "--data",
                                       (folder / "data").string()};
  std::vector<char*> arguments;
  // The program takes writable char pointers, as main does. They point into the strings of
  // commandLine, so the loop needs references rather than copies, and commandLine must not change
  // until the run has ended.
  for (std::string& argument : commandLine) arguments.push_back(argument.data());
  const auto buildScene = [&](const RunnerOptions&) {
    // The object names are part of the expected errors. Another active child of the canvas would
    // also appear in the message for /Canvas/Nothing and would have to be added there.
    const auto canvasObject = SceneObject::Create("Canvas");
    canvasObject->Add<Canvas>();
    auto& pressableButton = AddButton(*canvasObject, "Button", "Press");
    pressableButton.Clicked.AddListener(&pressableButton, [] { WriteLog(LogKind::Info, "pressed"); });
    auto& quitButton = AddButton(*canvasObject, "Quit", "Quit");
    RectOf(quitButton.Object()).PlaceAtAnchor({1, 1}, {100, 50});
    quitButton.Clicked.AddListener(&quitButton, [] { CurrentPhone().System->Quit(); });
    AddInputField(*canvasObject, "Field", "").Object().SetActive(false);
    auto& coveredButton = AddButton(*canvasObject, "Covered", "x");
    RectOf(coveredButton.Object()).PlaceAtAnchor({0, 0}, {100, 50});
    // Has the same place and size as the Covered button but is added after it, so it lies on top
    // and the button cannot be tapped.
    RectOf(AddImage(*canvasObject, "Cover", WHITE).Object()).PlaceAtAnchor({0, 0}, {100, 50});
    auto& notesField = AddInputField(*canvasObject, "Notes", "");
    RectOf(notesField.Object()).PlaceAtAnchor({0, 1}, {200, 50});
    // Set before the listener is added, so this text is not logged as a change. The first letter
    // takes two bytes in UTF-8, which the script's clear command has to cope with.
    notesField.SetText("öld");
    notesField.ValueChanged.AddListener(&notesField,
                                        [](const std::string& text) { WriteLog(LogKind::Info, "notes: " + text); });
    auto& plateGesture = AddImage(*canvasObject, "Plate", WHITE).Object().Add<TransformGesture>();
    RectOf(plateGesture.Object()).PlaceAtAnchor({0.5f, 0.25f}, {300, 300});
    // The lambda is mutable because it keeps the sum of the small rotations of all events. A
    // script can then wait for the total, such as "turned by 90", which is logged without
    // decimals.
    plateGesture.Transformed.AddListener(&plateGesture, [&plateGesture, degrees = 0.0f]() mutable {
      WriteLog(LogKind::Info, Format("turned by {0:F0}", degrees += plateGesture.DeltaRotationDegrees));
    });
    // Added last, so these objects lie above the fixed ones.
    if (addObjects) addObjects(*canvasObject);
  };
  return RunOnPhone(static_cast<int>(arguments.size()), arguments.data(), {.Purpose = "", .BuildScene = buildScene});
}

// Returns the exit code and reduces the error output to its first script message, without the
// folder before it or the lines after it. If there is no such message, the whole output is kept,
// so a case that expects an empty text also fails on unrelated output.
int RunScriptAndReadErrors(const TemporaryFolder& folder, const std::string& script, std::string& errors,
                           const std::function<void(SceneObject& root)>& addObjects = {}) {
  ::testing::internal::CaptureStderr();
  const int exitCode = RunScript(folder, script, addObjects);
  errors = ::testing::internal::GetCapturedStderr();
  const auto messageStart = errors.find("a.script:");
  // If the message has no line break after it, the computed length is far too large, and substr
  // then simply takes the rest of the text.
  if (messageStart != std::string::npos)
    errors = errors.substr(messageStart, errors.find('\n', messageStart) - messageStart);
  return exitCode;
}

TEST(Script, ControlsApplicationAndReportsErrors) {
  const TemporaryFolder folder;
  std::string errors;
  EXPECT_EQ(
      RunScriptAndReadErrors(
          folder, "tap /Canvas/Button\nwait-log \"pressed\" 1\nwait 3600\ndump scene.json\nscreenshot a.png", errors),
      0)
      << errors;
  EXPECT_NE(ReadFile(folder / "out/scene.json").find("\"Text\":\"Press\""), std::string::npos);
  EXPECT_NE(ReadFile(folder / "out/log.txt").find("info    pressed"), std::string::npos);
  EXPECT_GT(std::filesystem::file_size(folder / "out/a.png"), 1000u);

  // Script, exit code and message. Code 2 stands for a script that is wrong in itself, such as an
  // unknown command or a bad number. Code 1 stands for a correct command that could not be carried
  // out. Ending the application with the last command is a success, but a command that is still
  // waiting then fails.
  const std::vector<std::tuple<std::string, int, std::string>> cases{
      {"wiat 3", 2, "a.script:1: there is no command \"wiat\"; --help lists them."},
      {"wait 1\ntap-at 3", 2, "a.script:2: expected tap-at X Y."},
      {"type two words", 2, "a.script:1: expected type \"text\"."},
      {"wait inf", 2, "a.script:1: expected SECONDS, a number, not \"inf\"."},
      {"rotate left", 2,
       "a.script:1: expected one of portrait, landscape-left, landscape-right, upside-down, not \"left\"."},
      {"wait-log \"never\" 2", 1, "a.script:1: no log line with \"never\" within 2 s."},
      {"tap /Canvas/Nothing", 1,
       "a.script:1: there is no object /Canvas/Nothing. Active in /Canvas: Button, Cover, Covered, Notes, "
       "Plate, Quit."},
      {"tap /Canvas/Field", 1, "a.script:1: /Canvas/Field is not active."},
      {"tap /Canvas/Covered", 1, "a.script:1: /Canvas/Covered is covered by /Canvas/Cover."},
      {"tap /Canvas/Quit\nwait 1", 1, "a.script:2: the application ended before this command was completed."},
      {"tap /Canvas/Quit", 0, ""},
      {"app quit", 0, ""},
      {"type \"x\"", 1, "a.script:1: no field has the focus: tap one first."},
      {"tap /Canvas/Notes\nclear\ntype \"new\"\nwait-log \"notes: new\" 1\nkeyboard hidden\nwait 1\ntype \"x\"", 1,
       "a.script:7: no field has the focus: tap one first."},
      {"turn 270 285 -90 1\nwait-log \"turned by 90\" 1", 0, ""},
      {"app kill\nwait 1", 2, "a.script:1: no command can follow \"app kill\"."},
  };
  for (const auto& [script, expectedExitCode, expectedError] : cases) {
    EXPECT_EQ(RunScriptAndReadErrors(folder, script, errors), expectedExitCode) << script;
    EXPECT_EQ(errors, expectedError);
  }
  // "app kill" ends the whole process, so this run takes place in a child process of the test. The
  // log is then read from disk, where the line must have arrived before the kill.
  EXPECT_EXIT(RunScript(folder, "tap /Canvas/Button\napp kill"), ::testing::ExitedWithCode(0), "");
  EXPECT_NE(ReadFile(folder / "out/log.txt").find("pressed"), std::string::npos);
}

TEST(ScreenPictures, CapturesScreenWithoutWindow) {
  const TemporaryFolder folder;
  std::string errors;
  // Static, because the lambda below has no captures and can still write to it. A coroutine
  // reaches captures through its lambda object, which would have to outlive it; the canvas is a
  // parameter instead and is kept by the coroutine itself.
  static Image capturedScreen;
  const auto captureScreen = [](Ref<Canvas> canvas) -> Routine {
    co_yield Seconds{0.2};
    auto screenshotRoutine = TakeScreenshot();
    // Yielding the inner routine waits until it is done. Only then does its last value hold the
    // image.
    co_yield screenshotRoutine;
    capturedScreen = std::any_cast<Image>(screenshotRoutine.LastValue());
    canvas->Object().SetActive(false);
  };
  const auto addObjects = [&](SceneObject& canvasObject) {
    // Anchors at opposite corners and no extra size stretch the red sheet over the whole canvas,
    // so a pixel inside the picture must be red.
    RectOf(AddImage(canvasObject, "Sheet", Colour{1, 0, 0, 1}).Object())
        .SetAnchors({0, 0}, {1, 1})
        .SetSizeDelta({0, 0});
    canvasObject.Get<Canvas>()->StartRoutine(captureScreen(canvasObject.Get<Canvas>()));
  };
  // The script waits 1 s, so the routine, which starts its capture after 0.2 s, can finish before
  // the program ends.
  EXPECT_EQ(RunScriptAndReadErrors(folder, "wait 1", errors, addObjects), 0) << errors;
  EXPECT_EQ(capturedScreen.Width, 540);
  EXPECT_EQ(capturedScreen.PixelAt(270, 570), (Colour{1, 0, 0, 1}));
  EXPECT_FALSE(IsDrawingRequested());
}

}  // namespace
}  // namespace plom

// Disables leak detection, because the software graphics driver frees its memory only when the process ends.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }
