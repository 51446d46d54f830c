/*
 * Checks that a film reaches its receiver even if its object is destroyed, that abandoned or
 * failed films leave no file, and that a projection can be cut to another aspect ratio. The film
 * tests run frames on a simulated phone, while the projection test is pure arithmetic.
 */
#include "SceneFilm.h"

#include "Camera.h"
#include "RoomTest.h"

namespace plom {
namespace {

struct SceneFilmTest : RoomTest {
  std::size_t FilesLeft() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(Phone.System->Folder.Path), {}));
  }
  const VideoFormat Format{.Width = 108, .Height = 192, .FramesPerSecond = 15};
  Ref<SceneFilm> Film = &SceneObject::Create("Film")->Add<SceneFilm>();
};

TEST_F(SceneFilmTest, IsWholeEvenWhenItsScreenHasGone) {
  Film->Start(Format);
  Rig.RunFrames(31);
  EXPECT_NEAR(static_cast<double>(Phone.Films->FrameSeconds.size()), 15, 1);  // of 30 that the screen has shown
  std::filesystem::path file;
  Film->Finish([&](const std::filesystem::path& path, const std::string& failure) {
    EXPECT_EQ(failure, "");
    file = path;
  });
  // Finish() has been called but no frame has run since, so the film must be completed without its
  // object.
  DestroyNow(Ref<SceneObject>(&Film->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(ReadFile(file), "film");
}

TEST_F(SceneFilmTest, LeavesNoFileBehindThatNobodyGets) {
  Film->Start(Format);
  DestroyNow(Ref<SceneObject>(&Film->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(FilesLeft(), 0u);

  Phone.Films->Failure = "The disk is full.";
  Film = &SceneObject::Create("Film")->Add<SceneFilm>();
  Film->Start(Format);
  std::string failure;
  Film->Finish([&](const std::filesystem::path&, const std::string& text) { failure = text; });
  Rig.RunFrames(2);
  EXPECT_EQ(failure, "The disk is full.");
  EXPECT_EQ(FilesLeft(), 0u);
}

TEST(CutProjection, ShowsTheMiddleOfTheLargerPicture) {
  const Matrix4 screen = glm::perspectiveLH_NO(1.0f, 0.5f, 0.1f, 100.0f);
  const auto corner = [](const Matrix4& projection) {  // of the picture, at a depth of 1 m
    // The first two diagonal elements are the reciprocals of half the picture's width and height
    // at depth 1.
    return Vector2(1 / projection[0][0], 1 / projection[1][1]);
  };
  for (const float aspect : {0.25f, 1.0f}) {
    const Vector2 all = corner(screen), part = corner(CutProjection(screen, 0.5f, aspect));
    EXPECT_NEAR(part.x / part.y, aspect, 1e-5);
    // The screen's aspect ratio is 0.5. For 0.25, the full height stays and half of the width is
    // cut; for 1, the full width stays and half of the height is cut.
    EXPECT_NEAR(aspect < 0.5f ? part.y / all.y : part.x / all.x, 1, 1e-5);
  }
}

}  // namespace
}  // namespace plom
