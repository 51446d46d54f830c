#include "DrawingRig.h"
#include "Text3d.h"

// The software driver keeps what it allocates until the process ends.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1}, GREEN{0, 1, 0, 1}, BLUE{0, 0, 1, 1};

class SceneDrawing : public DrawingRig {};

TEST_F(SceneDrawing, ShowsThingsWhereTheyStandAndFromTheRightSide) {
  Shape(CubeMesh(), {-1.5f, 0, 5}, "Highlight", RED);
  Shape(CubeMesh(), {1.5f, 0, 5}, "Highlight", GREEN).Object().SetLocalScale({-1, 1, 1});  // mirrored
  Shape(QuadMesh(), {0, 1.5f, 5}, "Highlight", BLUE);
  auto& behind = Shape(QuadMesh(), {0, -1.5f, 5}, "Highlight", BLUE);
  behind.Object().SetEuler({0, 180, 0});
  Image image = Draw();
  EXPECT_EQ(ColourAt(image, {-1.5f, 0, 5}), ToText(RED));
  EXPECT_EQ(ColourAt(image, {1.5f, 0, 5}), ToText(GREEN));
  EXPECT_EQ(ColourAt(image, {0, 1.5f, 5}), ToText(BLUE));
  EXPECT_EQ(ColourAt(image, {0, -1.5f, 5}), BACKGROUND_COLOUR);  // seen from behind
  EXPECT_TRUE(behind.IsVisible());

  for (const char* name : {"_Cull", "_CullMode", "CullingMode"}) {
    auto material = std::make_shared<Material>("Highlight");
    material->SetFloat(name, 1);
    behind.SetSharedMaterial(material);
    EXPECT_EQ(ColourAt(Draw(), {0, -1.5f, 5}), "#FFFFFFFF") << name;
  }
}

TEST_F(SceneDrawing, BlendsFromFarToNearAndWritesNoDepth) {
  Shape(QuadMesh(), {0, 0, 3}, "Sprite", BLUE.WithAlpha(0.5f));  // the near one first
  Shape(QuadMesh(), {0, 0, 4}, "Sprite", GREEN.WithAlpha(0.5f));
  Shape(CubeMesh(), {0, 0, 6}, "Highlight", RED).SharedMaterial()->SetRenderQueue(QUEUE_GEOMETRY);
  const Colour middle = Draw().At(160, 120);
  EXPECT_NEAR(middle.R, 0.25, 0.01);
  EXPECT_NEAR(middle.G, 0.25, 0.01);
  EXPECT_NEAR(middle.B, 0.5, 0.01);
}

TEST_F(SceneDrawing, HidesNothingBehindMaterialsThatWriteNoDepth) {
  auto& pane = Shape(QuadMesh(), {0, 0, 3}, "Custom/TransparentSetting", BLUE.WithAlpha(0.5f));
  Shape(CubeMesh(), {0, 0, 6}, "Highlight", RED);  // drawn later
  EXPECT_NE(ColourAt(Draw(), {0, 0, 3}), ToText(RED));
  pane.SharedMaterial()->SetFloat("_DepthWrite", 0);
  EXPECT_EQ(ColourAt(Draw(), {0, 0, 3}), ToText(RED));
}

TEST_F(SceneDrawing, DrawsEqualThingsInOneCallAndNothingOutOfView) {
  for (int i = 0; i < 50; ++i) Shape(SphereMesh(), {i % 10 - 5, i / 10 - 2, 20}, "Standard", {i / 50.0f, 1, 0, 1});
  auto& away = Shape(SphereMesh(), {0, 0, -20}, "Standard", RED);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCalls, 1);
  EXPECT_EQ(LastDrawStatistics().Objects, 50);
  EXPECT_FALSE(away.IsVisible());
  away.Object().SetPosition({0, 0, 20});
  EXPECT_TRUE(away.IsVisible());  // before the next frame
}

TEST_F(SceneDrawing, KnowsTheBoundsOfWhatWasJustChanged) {
  MeshData small, large;
  small.Positions = {{0, 0, 0}, {1, 1, 1}};
  large.Positions = {{0, 0, 0}, {8, 8, 8}};
  const auto first = std::make_shared<Mesh>(small);
  first->SetData(small);
  auto& renderer = Shape(first, {0, 0, 0}, "Standard", RED);
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 1);
  renderer.SetSharedMesh(std::make_shared<Mesh>(large));
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 8);
  renderer.OwnMesh().SetData(small);
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 1);

  auto& text = SceneObject::Create("text")->Add<TextRenderer>();
  text.SetText("i");
  const float width = text.CachedBounds().Size().x;
  text.SetText("a wide one");
  EXPECT_GT(text.CachedBounds().Size().x, 5 * width);
  EXPECT_NEAR(text.CachedBounds().Centre().x, 0, 1e-5);
}

TEST_F(SceneDrawing, WhatIsWrittenCanBeReadBeforeAWhiteWall) {
  View.ClearColour = WHITE;
  auto& text = SceneObject::Create("text")->Add<TextRenderer>();
  text.SetText("I");
  for (const float metres : {1.0f, 2.0f}) {
    text.Object().SetPosition({0, 0, metres});
    const Image image = Draw();
    float darkest = 1;
    for (int x = 0; x < image.Width; ++x) darkest = std::min(darkest, image.At(x, image.Height / 2).G);
    EXPECT_LT(darkest, 0.5f) << metres;
  }
}

TEST_F(SceneDrawing, SeesEachChangeThatBringsSomethingIntoView) {
  const Vector3 away{100, 0, 10};
  MeshData shifted = CubeMesh()->Data();
  for (Vector3& position : shifted.Positions) position -= Vector3(100, 0, 0);
  const auto own = std::make_shared<Mesh>(CubeMesh()->Data());
  auto& parent = *SceneObject::Create("parent");
  auto& child = Shape(CubeMesh(), away, "Standard", RED);
  child.Object().SetParent(&parent);
  auto& swapped = Shape(CubeMesh(), away, "Standard", RED);
  Shape(own, away, "Standard", RED);
  auto& hidden = Shape(CubeMesh(), {0, 0, 10}, "Standard", RED);
  hidden.SetEnabled(false);
  auto& text = SceneObject::Create("text")->Add<TextRenderer>();
  text.Object().SetPosition({-20, 0, 10});
  text.SetText("i");
  auto& line = SceneObject::Create("line")->Add<LineRenderer>();
  line.Points = {away, away + UP};
  auto& carrier = *SceneObject::Create("carrier");
  carrier.SetAsMovableRoot();
  Shape(CubeMesh(), away, "Standard", RED).Object().SetParent(&carrier);
  const auto inView = [this] {
    Draw();
    return LastDrawStatistics().Objects;
  };
  ASSERT_EQ(inView(), 0);
  const std::vector<std::pair<const char*, std::function<void()>>> changes{
      {"its parent moves", [&] { parent.SetPosition(-100.0f * RIGHT); }},
      {"another mesh", [&] { swapped.SetSharedMesh(std::make_shared<Mesh>(shifted)); }},
      {"its mesh changes", [&] { own->SetData(shifted); }},
      {"enabled", [&] { hidden.SetEnabled(true); }},
      {"a longer text", [&] { text.SetText(std::string(400, 'w')); }},
      {"a line's field", [&] { line.Points[0].x = 0; }},
      {"what carries it turns",
       [&] {
         carrier.SetLocalEuler({0, -84, 0});
       }},
  };
  int seen = 0;
  for (const auto& [name, change] : changes) {
    change();
    EXPECT_EQ(inView(), ++seen) << name;
  }
  // Of many that leave, those that stay still tell of their changes.
  std::vector<Ref<SceneObject>> leaving;
  for (int i = 0; i < 50; ++i) leaving.push_back(&Shape(CubeMesh(), {0, 0, 10}, "Standard", RED).Object());
  auto& last = Shape(CubeMesh(), away, "Standard", RED);
  EXPECT_EQ(inView(), seen + 50);
  for (const auto& object : leaving) DestroyNow(object);
  EXPECT_EQ(inView(), seen);
  last.Object().SetPosition({0, 0, 10});
  EXPECT_EQ(inView(), seen + 1);
}

TEST_F(SceneDrawing, KeepsSharedAndOwnMaterialsApart) {
  auto& one = Shape(CubeMesh(), {0, 0, 5}, "Standard", RED);
  auto& other = Shape(CubeMesh(), {0, 0, 5}, "Standard", RED);
  other.SetSharedMaterial(one.SharedMaterial());
  const auto copy = Copy(one.Object());
  other.OwnMaterial().SetMainColour(GREEN);
  EXPECT_EQ(one.SharedMaterial()->MainColour(), RED);
  one.SharedMaterial()->SetMainColour(BLUE);
  EXPECT_EQ(copy->Get<MeshRenderer>()->SharedMaterial()->MainColour(), BLUE);
  EXPECT_EQ(other.SharedMaterial()->MainColour(), GREEN);
  other.OwnMaterial().SetShader("Highlight");
  EXPECT_EQ(other.SharedMaterial()->MainColour(), GREEN);
}

TEST_F(SceneDrawing, DrawsIntoTexturesAndReadsThem) {
  View.TargetTexture = Texture::Target(64, 32);
  View.ClearColour = CLEAR;
  Shape(QuadMesh(), {0, 0.5f, 2}, "Sprite", GREEN.WithAlpha(0.5f));
  View.DrawNow();
  const Colour above = View.TargetTexture->Pixels().At(32, 20), below = View.TargetTexture->Pixels().At(32, 10);
  EXPECT_NEAR(above.G, 1, 0.01);  // its own colour, not darkened by what is not there
  EXPECT_NEAR(above.A, 0.5, 0.01);
  EXPECT_EQ(below, CLEAR);
}

TEST_F(SceneDrawing, ShowsTheCamerasImageOnceThereIsOne) {
  View.ClearMode = Camera::Clear::Background;
  EXPECT_EQ(ToText(Draw().At(160, 120)), BACKGROUND_COLOUR);
  SetCameraBackground(std::make_shared<Texture>(Image(2, 2, GREEN)));
  EXPECT_EQ(Draw().At(160, 120), GREEN);
  SetCameraBackground(nullptr);
  EXPECT_EQ(ToText(Draw().At(160, 120)), BACKGROUND_COLOUR);
}

TEST_F(SceneDrawing, APictureFromAFileIsStillThereOnceItIsDrawn) {
  const TexturePtr picture = Texture::Decode(EncodePng(Image(2, 2, GREEN)));
  View.ClearMode = Camera::Clear::Background;
  SetCameraBackground(picture);
  for (int device = 0; device < 2; ++device) {
    EXPECT_EQ(Draw().At(160, 120), GREEN);
    EXPECT_EQ(picture->Pixels().At(1, 1), GREEN);
    RenewContext();
  }
}

// A film of another shape than the screen shows the middle of what is seen, and the scene keeps its place in it. So it
// does where the phone hands over its picture, or its projection, as the lens sees it: wider or higher than the screen.
TEST_F(SceneDrawing, CutsTheCamerasImageForOtherShapes) {
  constexpr int WIDTH = 320, HEIGHT = 240, SQUARE = 40;
  using Shape = std::pair<int, int>;
  constexpr Shape CUT(WIDTH, HEIGHT), WIDER(480, HEIGHT), HIGHER(WIDTH, 360);
  View.ClearMode = Camera::Clear::Background;
  const Matrix4 onScreen = View.ProjectionMatrix();
  const Vector3 corner = View.ScreenToWorld({WIDTH / 2 + SQUARE / 2, HEIGHT / 2 + SQUARE / 2, 10});
  for (const auto& [picture, projection] : {std::pair(CUT, CUT), std::pair(WIDER, CUT), std::pair(HIGHER, CUT),
                                            std::pair(CUT, WIDER), std::pair(HIGHER, HIGHER)}) {
    Image street(picture.first, picture.second, GREEN);
    for (int y = -SQUARE / 2; y < SQUARE / 2; ++y)
      for (int x = -SQUARE / 2; x < SQUARE / 2; ++x) street.Set(street.Width / 2 + x, street.Height / 2 + y, RED);
    SetCameraBackground(std::make_shared<Texture>(street));
    View.Projection =
        glm::scale(Matrix4(1), {float(WIDTH) / projection.first, float(HEIGHT) / projection.second, 1}) * onScreen;
    for (const auto& [width, height, scale] :
         {std::tuple(240, 480, 2.0f), std::tuple(640, 240, 2.0f), std::tuple(160, 120, 0.5f)}) {
      SCOPED_TRACE(::testing::Message() << "picture " << picture.first << " x " << picture.second << ", projection "
                                        << projection.first << " x " << projection.second << ", film " << width);
      View.TargetTexture = Texture::Target(width, height);
      View.DrawNow();
      const Image film = View.TargetTexture->Pixels();
      const auto at = [&](float x, float y) {  // pixels of the street from the middle
        return ToText(film.At(width / 2 + static_cast<int>(x * scale), height / 2 + static_cast<int>(y * scale)));
      };
      constexpr float IN = SQUARE / 2 - 3, OUT = SQUARE / 2 + 3;
      EXPECT_EQ(at(IN, IN), ToText(RED));
      EXPECT_EQ(at(OUT, 0), ToText(GREEN));
      EXPECT_EQ(at(0, OUT), ToText(GREEN));
      const Vector2 seen = Vector2(View.WorldToScreen(corner)) - Vector2(width, height) / 2.0f;
      EXPECT_LT(glm::distance(seen, Vector2(SQUARE / 2 * scale)), 0.1f);
    }
  }
  SetCameraBackground(nullptr);
}

TEST_F(SceneDrawing, ShowsPicturesUprightWithoutADarkRim) {
  Image picture(2, 2, CLEAR);
  picture.Set(0, 1, RED);  // top left
  auto& sprite = SceneObject::Create("sprite")->Add<SpriteRenderer>();
  sprite.Sprite = std::make_shared<Texture>(picture);
  sprite.PixelsPerMetre = 1;
  sprite.Object().SetPosition({0, 0, 4});
  View.ClearColour = RED;
  const Image onRed = Draw();
  for (int x = 100; x < 220; ++x) ASSERT_EQ(onRed.At(x, 150), RED) << x;  // red fades into red
  View.ClearColour = BLACK;
  const Image image = Draw();
  EXPECT_EQ(ColourAt(image, {-0.9f, 0.9f, 4}), ToText(RED));
  EXPECT_EQ(ColourAt(image, {0.9f, 0.9f, 4}), ToText(BLACK));
  EXPECT_EQ(ColourAt(image, {-0.9f, -0.9f, 4}), ToText(BLACK));
}

TEST_F(SceneDrawing, TurnsScreenPlacesIntoWorldPlacesAndBack) {
  Eye->SetPosition({3, 1.5f, -2});
  Eye->SetEuler({10, 200, 5});
  for (const bool isOrthographic : {false, true}) {
    View.IsOrthographic = isOrthographic;
    for (const float distance : {1.0f, 8.0f, 90.0f}) {
      const Vector3 place = Eye->ToWorld({0.1f * distance, -0.2f * distance, distance});
      const Vector3 pixel = View.WorldToScreen(place);
      EXPECT_NEAR(pixel.z, distance, 1e-4 * distance);
      EXPECT_LT(glm::distance(View.ScreenToWorld(pixel), place), 2e-5f * distance);
      const Ray ray = View.ScreenRay(Vector2(pixel));
      EXPECT_LT(glm::length(glm::cross(ray.Direction, place - ray.Origin)), 2e-5f * distance);
    }
  }
  EXPECT_LT(View.WorldToScreen(Eye->ToWorld({0, 0, -5})).z, 0);
}

TEST_F(SceneDrawing, KeepsABandsWidthAroundBends) {
  auto& line = SceneObject::Create("line")->Add<LineRenderer>();
  line.Points = {{-2, -1, 5}, {0, -1, 5}, {0, 1, 5}};
  line.StartWidth = line.EndWidth = 0.5f;
  line.StartColour = line.EndColour = RED;
  Image image = Draw();
  EXPECT_EQ(ColourAt(image, {-1, -0.8f, 5}), ToText(RED));
  EXPECT_EQ(ColourAt(image, {-1, -0.7f, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(ColourAt(image, {0.2f, -1.2f, 5}), ToText(RED));  // the outer corner
  EXPECT_EQ(ColourAt(image, {0.2f, 0.9f, 5}), ToText(RED));
  line.Points = {{-2, 1, 5}, {2, 1, 5}};
  image = Draw();
  EXPECT_EQ(ColourAt(image, {-1, -1, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(ColourAt(image, {1, 1, 5}), ToText(RED));
}

TEST_F(SceneDrawing, OutlinesWhatStandsBehindOtherThings) {
  Shape(QuadMesh(), {0, 0, 4}, "Outline", GREEN).SharedMaterial()->SetFloat("_OutlineWidth", 6);
  Shape(QuadMesh(), {0, 0, 2}, "Highlight", RED).SharedMaterial()->SetRenderQueue(QUEUE_GEOMETRY);
  const Image image = Draw();
  const Vector3 corner = View.WorldToScreen({0.5f, 0, 4});
  const int edge = static_cast<int>(corner.x), y = static_cast<int>(corner.y);
  EXPECT_EQ(image.At(edge + 3, y), GREEN);
  EXPECT_EQ(image.At(edge - 3, y), RED);
  EXPECT_EQ(image.At(edge + 9, y), RED);
}

TEST_F(SceneDrawing, ShowsACubesPicturesAroundTheViewer) {
  constexpr Colour YELLOW{1, 1, 0};
  const auto cube = Texture::Cube(4);
  Image south(4, 4, RED);
  for (int x = 0; x < 4; ++x) south.Set(x, 0, GREEN), south.Set(x, 1, GREEN);  // its lower half
  cube->SetFace(CubeFace::PositiveZ, south);
  cube->SetFace(CubeFace::PositiveX, Image(4, 4, YELLOW));  // west, on its right
  cube->SetFace(CubeFace::NegativeY, Image(4, 4, BLUE));    // above
  auto& panorama = Shape(SphereMesh(), {0, 0, 0}, "Panorama", WHITE);
  panorama.SharedMaterial()->SetTexture("_Cube", cube);
  Eye->SetEuler({0, 180, 0});
  const Image ahead = Draw();
  EXPECT_EQ(ahead.At(160, 200), RED);
  EXPECT_EQ(ahead.At(160, 40), GREEN);
  Eye->SetEuler({0, 270, 0});
  EXPECT_EQ(Draw().At(160, 120), YELLOW);
  Eye->SetEuler({270, 0, 0});
  EXPECT_EQ(Draw().At(160, 120), BLUE);
}

TEST_F(SceneDrawing, WritesAllLanguagesInTheScene) {
  const auto brightPixels = [&](const char* text, const Vector3& place, float size) {
    auto& renderer = SceneObject::Create("text")->Add<TextRenderer>();
    renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Centre, .Wrap = false});
    renderer.SetText(text);
    renderer.Object().SetPosition(place);
    const Image image = Draw();
    DestroyNow(&renderer.Object());
    int bright = 0;
    for (int x = 0; x < image.Width; ++x)
      for (int y = 0; y < image.Height; ++y) bright += image.At(x, y).R > 0.8f;
    return bright;
  };
  for (const char* text : {"Valve", "Вода", "水道"}) {
    const int near = brightPixels(text, {0, 0, 1}, 0.1f);
    EXPECT_GT(near, 100) << text;
    EXPECT_NEAR(brightPixels(text, {0, 0, 50}, 5), near, near * 0.02) << text;  // as sharp far away
  }
}

}  // namespace
}  // namespace plom
