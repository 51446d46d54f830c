#include <gtest/gtest.h>

#include "Graphics.h"
#include "Kerning.h"
#include "TemporaryFolder.h"

namespace plom {
namespace {

TEST(Pictures, SurviveTheirFormats) {
  Image image(3, 2, {1, 0, 0, 1});
  image.Set(0, 0, {0, 1, 0, 0.5f});
  EXPECT_EQ(DecodeImage(EncodePng(image)).Rgba, image.Rgba);
  const Image photo = DecodeImage(EncodeJpg(Image(16, 8, {1, 0, 0, 1}), 90));
  EXPECT_EQ(photo.Width, 16);
  EXPECT_NEAR(photo.At(3, 3).R, 1, 0.02);
}

TEST(Pictures, DamagedOnesAreRefused) {
  const std::string whole = EncodePng(Image(64, 64, WHITE));
  std::string huge = whole;
  huge.replace(16, 8, std::string("\x00\x00\x3F\xFF\x00\x00\x3F\xFF", 8));  // claims 16383 × 16383 pixels
  for (const std::string& bytes : {std::string(), std::string("nonsense"), whole.substr(0, whole.size() / 2), huge})
    EXPECT_THROW(DecodeImage(bytes), std::runtime_error);
  EXPECT_THROW(ReadImage("no such file.png"), std::runtime_error);
}

TEST(Pictures, ShrinkWithoutMixingInInvisibleColours) {
  Image image(2, 1, {1, 0, 0, 1});
  image.Set(1, 0, {0, 0, 1, 0});
  const Colour mean = Resized(image, 1, 1).At(0, 0);
  EXPECT_EQ(mean.R, 1);
  EXPECT_EQ(mean.B, 0);
  EXPECT_NEAR(mean.A, 0.5, 0.01);
  EXPECT_EQ(Cropped(image, 1, 0, 1, 1).At(0, 0).A, 0);
  EXPECT_THROW(Cropped(image, 1, 0, 2, 1), std::out_of_range);
  EXPECT_EQ(Resized(Image(), 2, 2).At(1, 1), CLEAR);
}

TEST(Colours, AreReadInAllTheirForms) {
  EXPECT_EQ(ParseColour("#F00"), (Colour{1, 0, 0, 1}));
  EXPECT_EQ(ParseColour("00ff0000"), (Colour{0, 1, 0, 0}));
  EXPECT_EQ(ToText({1, 0.5f, 0, 1}), "#FF8000FF");
  for (const char* text : {"", "#", "#12345", "#GG0000", "red"}) EXPECT_FALSE(ParseColour(text)) << text;
}

TEST(Meshes, RefuseWhatDoesNotFit) {
  MeshData data;
  data.Positions = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}};
  data.Indices() = {0, 1, 3};
  EXPECT_THROW(Mesh{data}, std::invalid_argument);
  data.Indices() = {0, 2, 1};
  data.Normals = {UP};
  EXPECT_THROW(Mesh{data}, std::invalid_argument);
  data.RecalculateNormals();
  EXPECT_EQ(data.Normals[0], UP);  // clockwise from above
}

TEST(Fonts, DamagedOnesAreNamed) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process that has read no font yet
  const auto measure = [] {
    {
      const TemporaryFolder folder;
      std::filesystem::create_directories(folder / "Fonts");
      folder.Write("Fonts/Roboto-Regular.ttf", ReadFile("resources/Fonts/Roboto-Regular.ttf").substr(0, 5000));
      SetResourceFolder(folder.Path);
      try {
        MeasureText("x", {});
      } catch (const std::runtime_error& error) {
        std::fputs(error.what(), stderr);
      }
    }
    std::exit(0);
  };
  EXPECT_EXIT(measure(), ::testing::ExitedWithCode(0), "The font .*Roboto-Regular.ttf is missing or damaged.");
}

TEST(Fonts, DamagedKerningKernsNothing) {
  std::vector<std::uint8_t> bytes(200);
  for (int seed = 1; seed < 200; ++seed) {
    std::uint32_t state = static_cast<std::uint32_t>(seed);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>((state = state * 1664525 + 1013904223) >> 28);
    Kerning(bytes).Between(3, 4);  // must end, within the table
  }
  EXPECT_EQ(Kerning().Between(1, 2), 0);
}

TEST(Graphics, SaysPlainlyWhenThereIsNoContext) {
  ASSERT_FALSE(HasGraphics());
  try {
    StartGraphics();
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "There is no graphics context, so nothing can be drawn.");
  }
  EXPECT_FALSE(HasGraphics());
  DrawFrame({});  // draws nothing
  EXPECT_THROW(CaptureScreen(), std::runtime_error);
  const auto texture = std::make_shared<Texture>(Image(2, 2, WHITE));
  EXPECT_EQ(texture->Pixels().At(1, 1), WHITE);
}

}  // namespace
}  // namespace plom
