/*
 * Draws small scenes without a display and checks the captured pixels, the draw statistics, the
 * text layout and the picture formats. One graphics context is created before the first test and
 * serves them all. In the Drawing fixture, a test adds shapes in front of a camera at the origin
 * that looks along +z, then Draw() runs the scene, draws a frame and returns the screen. The
 * layout and format tests use neither the scene nor the camera.
 */
#include <SDL.h>
#include <gtest/gtest.h>

#include "Files.h"
#include "Graphics.h"
#include "TestRig.h"

// The software driver keeps what it allocates until the process ends.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace plom {
namespace {

// A context without a display, shared by all tests here.
class OffscreenContext : public ::testing::Environment {
 public:
  // The order matters: SDL reads the driver hint during initialization and the GL attributes when
  // it creates the window and the context. StartGraphics() comes last, when a context is current.
  void SetUp() override {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_Init(SDL_INIT_VIDEO);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 8);
    _window = SDL_CreateWindow("", 0, 0, 320, 240, SDL_WINDOW_OPENGL);
    // A fatal failure here makes GoogleTest skip all the tests, so none runs without a context.
    ASSERT_TRUE(_window) << SDL_GetError();
    _context = SDL_GL_CreateContext(_window);
    ASSERT_TRUE(_context) << SDL_GetError();
    SetScreenSize(320, 240);
    StartGraphics();
  }
  void TearDown() override {
    // Goes first, while the context still exists. The rest is undone in reverse order of creation.
    StopGraphics();
    SDL_GL_DeleteContext(_context);
    SDL_DestroyWindow(_window);
    SDL_Quit();
  }

 private:
  SDL_Window* _window = nullptr;
  SDL_GLContext _context = nullptr;
};
// The initializer registers the environment before main() starts the tests. GoogleTest takes
// ownership and deletes it, so nothing here may do so.
const auto* const CONTEXT = ::testing::AddGlobalTestEnvironment(new OffscreenContext);

// The members are initialized in the order of declaration: the rig exists before the first scene
// object, and Eye before View, which refers to a component of Eye.
class Drawing : public ::testing::Test {
 protected:
  TestRig Rig;
  Ref<SceneObject> Eye = SceneObject::Create("eye");
  Camera& View = Eye->Add<Camera>();

  void SetUp() override {
    Eye->SetTag("MainCamera");
    View.ClearColour = {0.2f, 0.3f, 0.4f, 1};
  }

  Image Draw(const char* name) {
    Rig.RunFrames();
    DrawFrame({});
    const Image image = CaptureScreen();
    if (const char* folder = std::getenv("PLOM_PICTURES")) ReplaceFile(std::filesystem::path(folder) / name, EncodePng(image));
    return image;
  }

  // Each shape gets a material of its own, so a colour set here affects no other shape. The
  // returned renderer lets a test change the object afterwards.
  static MeshRenderer& Shape(MeshPtr mesh, const Vector3& position, const char* shader, Colour colour) {
    auto& renderer = SceneObject::Create("shape")->Add<MeshRenderer>();
    renderer.SetSharedMesh(std::move(mesh));
    auto material = std::make_shared<Material>(shader);
    material->SetMainColour(colour);
    renderer.SetSharedMaterial(material);
    renderer.Object().SetPosition(position);
    return renderer;
  }
};

TEST_F(Drawing, ShowsTheWorldAsItStands) {
  Shape(CubeMesh(), {-1.5f, 0, 5}, "Highlight", {1, 0, 0, 1});
  Shape(CubeMesh(), {1.5f, 0, 5}, "Highlight", {0, 1, 0, 1});
  Shape(QuadMesh(), {0, 1.5f, 5}, "Highlight", {0, 0, 1, 1});
  Shape(QuadMesh(), {0, -1.5f, 5}, "Highlight", {0, 0, 1, 1}).Object().SetEuler({0, 180, 0});  // seen from behind
  const Image image = Draw("world.png");
  // Finds the pixel that shows a point of the scene. The point must be on the screen.
  const auto at = [&](const Vector3& place) {
    const Vector3 pixel = View.WorldToScreen(place);
    return image.At(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
  };
  EXPECT_EQ(at({-1.5f, 0, 5}), (Colour{1, 0, 0, 1}));
  EXPECT_EQ(at({1.5f, 0, 5}), (Colour{0, 1, 0, 1}));
  EXPECT_EQ(at({0, 1.5f, 5}), (Colour{0, 0, 1, 1}));
  // A quad has only one visible side, so the clear colour shows here: 0.2, 0.3 and 0.4 of 255 are
  // 33, 4C and 66 in hexadecimal.
  EXPECT_EQ(ToText(at({0, -1.5f, 5})), "#334C66FF");
  const Vector3 place(0.7f, -0.4f, 8);
  // The z of the screen point carries the depth; without it the way back would not be unique.
  EXPECT_LT(glm::distance(View.ScreenToWorld(View.WorldToScreen(place)), place), 1e-3f);
  // The camera is at the origin, so the length of the vector is also the distance along the ray,
  // which has a unit direction.
  EXPECT_LT(glm::distance(View.ScreenRay(Vector2(View.WorldToScreen(place))).At(glm::length(place)), place), 1e-3f);
}

TEST_F(Drawing, BlendsOverWhatIsBeneathAndBatchesEqualShapes) {
  Shape(CubeMesh(), {0, 0, 6}, "Highlight", {1, 0, 0, 1});
  Shape(QuadMesh(), {0, 0, 4}, "Highlight", {0, 0, 1, 0.5f});
  const Image image = Draw("blend.png");
  // The centre of the 320 x 240 screen. Half of the blue quad covers the red cube behind it, which
  // gives 0.5 of each.
  const Colour middle = image.At(160, 120);
  EXPECT_NEAR(middle.R, 0.5, 0.02);
  EXPECT_NEAR(middle.B, 0.5, 0.02);
  for (int i = 0; i < 50; ++i) Shape(SphereMesh(), {i % 10 - 5, i / 10 - 2, 20}, "Standard", {i / 50.0f, 1, 0, 1});
  Draw("batch.png");
  // One call each for the cube and the quad leaves one for all 50 spheres, although their colours
  // and material objects differ. They share the mesh and the shader.
  EXPECT_LE(LastDrawStatistics().DrawCalls, 3);
  EXPECT_EQ(LastDrawStatistics().Objects, 52);
}

TEST_F(Drawing, DrawsIntoTexturesAndReadsThem) {
  View.TargetTexture = Texture::Target(64, 32);
  Shape(CubeMesh(), {0, 0, 1.2f}, "Highlight", {0, 1, 0, 1});
  // Draws at once, without a frame. Pixels() then returns what the camera drew, not the image the
  // target was created with.
  View.DrawNow();
  EXPECT_EQ(View.TargetTexture->Pixels().At(32, 16), (Colour{0, 1, 0, 1}));
}

TEST_F(Drawing, WritesTextOfAllLanguages) {
  const auto write = [](const char* text, const Vector3& place, float size) {
    auto& renderer = SceneObject::Create("text")->Add<TextRenderer>();
    renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Centre, .Wrap = false});
    renderer.SetText(text);
    renderer.Object().SetPosition(place);
    return &renderer;
  };
  const auto* sign = write("Valve 12 mm", {0, 0.3f, 2}, 0.3f);
  write("Вода и газ", {0, -0.1f, 2}, 0.3f);
  write("水道管・バルブ", {0, -0.5f, 2}, 0.3f);
  write("50 m away", {0, 15, 50}, 4);
  const Image image = Draw("text.png");
  int bright = 0;
  // Counts the pixels of white text. The background has a red value of only 0.2, so it is not
  // counted.
  for (int x = 0; x < image.Width; ++x)
    for (int y = 0; y < image.Height; ++y) bright += image.At(x, y).R > 0.95f;
  EXPECT_GT(bright, 500);
  EXPECT_NEAR(sign->CachedBounds().Centre().x, 0, 1e-3);
}

TEST(TextLayout, WrapsAlignsAndCuts) {
  const TextFormat format{.Size = 10};
  const float width = MeasureText("one two", format).x;
  // One unit more than "one two" needs, so "three" must go to a second line.
  EXPECT_EQ(LayOutText("one two three", format, {width + 1, 0}).LineCount, 2);
  // Text without spaces may break between characters: two of size 10 fit into 25, so six need
  // three lines.
  EXPECT_EQ(LayOutText("水道管水道管", format, {25, 0}).LineCount, 3);
  EXPECT_EQ(LayOutText("a\n\nb", format, {}).LineCount, 3);
  // The tags and spaces make no glyphs, and a "<" that starts no tag is ordinary text: x, y, < and
  // 3 remain.
  EXPECT_EQ(LayOutText("<b>x</b><color=#ff0000>y</color> < 3", format, {}).Glyphs.size(), 4u);
  const TextLayout cut = LayOutText("a long text that ends early", {.Size = 10, .Wrap = false, .Overflow = TextFormat::TextOverflow::Ellipsis}, {50, 0});
  EXPECT_LE(cut.Size.x, 50);
  const TextLayout right = LayOutText("x", {.Size = 10, .Alignment = TextAlignment::TopRight}, {100, 50});
  EXPECT_GT(right.Glyphs.front().Minimum.x, 90);
  // The y axis points up, so text at the top has a large y.
  EXPECT_GT(right.Glyphs.front().Minimum.y, 35);
  // One caret before the character and one after it.
  EXPECT_EQ(right.Carets.size(), 2u);
}

TEST(Pictures, SurviveTheirFormats) {
  Image image(3, 2, {1, 0, 0, 1});
  image.Set(0, 0, {0, 1, 0, 0.5f});
  EXPECT_EQ(DecodeImage(EncodePng(image)).Rgba, image.Rgba);
  // JPG is lossy and has no alpha, so only the size is compared.
  EXPECT_EQ(DecodeImage(EncodeJpg(image, 90)).Width, 3);
  std::string damaged = EncodePng(image);
  damaged.resize(damaged.size() / 2);
  EXPECT_THROW(DecodeImage(damaged), std::runtime_error);
  EXPECT_THROW(DecodeImage("nonsense"), std::runtime_error);
  EXPECT_EQ(Resized(Image(8, 8, WHITE), 2, 2).At(1, 1), WHITE);
}

}  // namespace
}  // namespace plom
