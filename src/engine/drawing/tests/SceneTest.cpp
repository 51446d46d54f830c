/*
 * Draws small scenes through DrawingRig and checks the resulting pixels or the statistics of the
 * last frame. A test adds shapes, calls Draw and looks up colours, either at a world position with
 * ColourAt or at a pixel, where row 0 is the bottom and (160, 120) the middle of the frame. Draw
 * returns an image of that moment, so after a change to a material, mesh or camera the scene must
 * be drawn again. Tests with a target texture call DrawNow instead and read the pixels of the
 * texture.
 */
#include "DrawingRig.h"
#include "Text3d.h"

// Switches off the leak check, because the software graphics driver frees its memory only when the process ends.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1}, GREEN{0, 1, 0, 1}, BLUE{0, 0, 1, 1};

class SceneDrawing : public DrawingRig {};

TEST_F(SceneDrawing, HidesBackSidesByDefault) {
  AddShape(CubeMesh(), {-1.5f, 0, 5}, "Highlight", RED);
  // A negative scale reverses the winding of the triangles on the screen. Unless the culled side
  // is swapped too, the cube would show its inside.
  AddShape(CubeMesh(), {1.5f, 0, 5}, "Highlight", GREEN).Object().SetLocalScale({-1, 1, 1});  // mirrored
  AddShape(QuadMesh(), {0, 1.5f, 5}, "Highlight", BLUE);
  auto& reversedShape = AddShape(QuadMesh(), {0, -1.5f, 5}, "Highlight", BLUE);
  reversedShape.Object().SetEuler({0, 180, 0});
  Image image = Draw();
  EXPECT_EQ(ColourAt(image, {-1.5f, 0, 5}), ToText(RED));
  EXPECT_EQ(ColourAt(image, {1.5f, 0, 5}), ToText(GREEN));
  EXPECT_EQ(ColourAt(image, {0, 1.5f, 5}), ToText(BLUE));
  EXPECT_EQ(ColourAt(image, {0, -1.5f, 5}), BACKGROUND_COLOUR);  // not drawn, as only its back is in view
  // Visibility depends on whether the object is in view, not on which of its sides face the
  // camera.
  EXPECT_TRUE(reversedShape.IsVisible());

  // Materials may use any of these three names for the setting. The value 1 must show the back of
  // the quad under each of them.
  for (const char* name : {"_Cull", "_CullMode", "CullingMode"}) {
    // The new material has no colour set, so the shape appears white and no longer blue.
    auto material = std::make_shared<Material>("Highlight");
    material->SetFloat(name, 1);
    reversedShape.SetSharedMaterial(material);
    EXPECT_EQ(ColourAt(Draw(), {0, -1.5f, 5}), "#FFFFFFFF") << name;
  }
}

TEST_F(SceneDrawing, BlendsTransparentObjectsFarToNear) {
  AddShape(QuadMesh(), {0, 0, 3}, "Sprite", BLUE.WithAlpha(0.5f));  // added first, but must be drawn last
  AddShape(QuadMesh(), {0, 0, 4}, "Sprite", GREEN.WithAlpha(0.5f));
  // The geometry queue puts the opaque cube before the sprites, which need its colour to blend
  // with.
  AddShape(CubeMesh(), {0, 0, 6}, "Highlight", RED).SharedMaterial()->SetRenderQueue(QUEUE_GEOMETRY);
  // Red (1, 0, 0) becomes (0.5, 0.5, 0) under the green pane, and then (0.25, 0.25, 0.5) under the
  // blue one. In the order of adding, green and blue would change places.
  const Colour middleColour = Draw().PixelAt(160, 120);
  EXPECT_NEAR(middleColour.R, 0.25, 0.01);
  EXPECT_NEAR(middleColour.G, 0.25, 0.01);
  EXPECT_NEAR(middleColour.B, 0.5, 0.01);
}

TEST_F(SceneDrawing, MaterialsWithoutDepthWriteHideNothing) {
  auto& pane = AddShape(QuadMesh(), {0, 0, 3}, "Custom/TransparentSetting", BLUE.WithAlpha(0.5f));
  AddShape(CubeMesh(), {0, 0, 6}, "Highlight", RED);  // behind the pane, but drawn after it
  // The pane has written its depth, so the cube behind it fails the depth test and cannot replace
  // its colour.
  EXPECT_NE(ColourAt(Draw(), {0, 0, 3}), ToText(RED));
  // Without the pane's depth nothing stops the cube, which is drawn later and covers the pane
  // completely although it is farther away.
  pane.SharedMaterial()->SetFloat("_DepthWrite", 0);
  EXPECT_EQ(ColourAt(Draw(), {0, 0, 3}), ToText(RED));
}

TEST_F(SceneDrawing, DrawsEqualObjectsInOneCall) {
  // The spheres form 5 rows of 10: i = 37 is placed at x = 2, y = 1. Their colours differ, so one
  // draw call is only possible if the colour is passed per object.
  for (int i = 0; i < 50; ++i) AddShape(SphereMesh(), {i % 10 - 5, i / 10 - 2, 20}, "Standard", {i / 50.0f, 1, 0, 1});
  auto& rendererOutOfView = AddShape(SphereMesh(), {0, 0, -20}, "Standard", RED);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCallCount, 1);
  EXPECT_EQ(LastDrawStatistics().ObjectCount, 50);
  EXPECT_FALSE(rendererOutOfView.IsVisible());
  // IsVisible must work with the current position, as no frame is drawn between this move and the
  // check.
  rendererOutOfView.Object().SetPosition({0, 0, 20});
  EXPECT_TRUE(rendererOutOfView.IsVisible());  // even before the next frame
}

TEST_F(SceneDrawing, UpdatesBoundsWhenMeshOrTextChanges) {
  MeshData smallData, largeData;
  smallData.Positions = {{0, 0, 0}, {1, 1, 1}};
  largeData.Positions = {{0, 0, 0}, {8, 8, 8}};
  const auto smallMesh = std::make_shared<Mesh>(smallData);
  smallMesh->SetData(smallData);
  auto& renderer = AddShape(smallMesh, {0, 0, 0}, "Standard", RED);
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 1);
  // Another mesh is assigned here, while OwnMesh below changes the mesh in place. Cached bounds
  // must follow both ways.
  renderer.SetSharedMesh(std::make_shared<Mesh>(largeData));
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 8);
  renderer.OwnMesh().SetData(smallData);
  EXPECT_EQ(renderer.CachedBounds().Maximum.x, 1);

  auto& text = SceneObject::Create("text")->Add<TextRenderer>();
  text.SetText("i");
  const float shortTextWidth = text.CachedBounds().Size().x;
  text.SetText("a wide one");
  EXPECT_GT(text.CachedBounds().Size().x, 5 * shortTextWidth);
  // The text is centred on its object by default, so its bounds reach equally far to the left and
  // right.
  EXPECT_NEAR(text.CachedBounds().Centre().x, 0, 1e-5);
}

TEST_F(SceneDrawing, WhiteTextIsReadableOnWhiteBackground) {
  SceneCamera.ClearColour = WHITE;
  auto& text = SceneObject::Create("text")->Add<TextRenderer>();
  text.SetText("I");
  for (const float distanceMetres : {1.0f, 2.0f}) {
    text.Object().SetPosition({0, 0, distanceMetres});
    const Image image = Draw();
    float darkestValue = 1;
    // Letter and background are both white, so a dark pixel in the middle row can only come from a
    // dark rim round the letter.
    for (int x = 0; x < image.Width; ++x) darkestValue = std::min(darkestValue, image.PixelAt(x, image.Height / 2).G);
    EXPECT_LT(darkestValue, 0.5f) << distanceMetres;
  }
}

// Objects outside the view are skipped, so the renderer must notice whatever can bring one into
// view. Each change below concerns a different object and must raise the number of drawn objects
// by exactly one.
TEST_F(SceneDrawing, DrawsObjectsThatComeIntoView) {
  const Vector3 pointOutOfView{100, 0, 10};
  // The vertices lie 100 m to the left of the object's origin. With this mesh an object at x = 100
  // appears in the middle of the view.
  MeshData shiftedCube = CubeMesh()->Data();
  for (Vector3& position : shiftedCube.Positions) position -= Vector3(100, 0, 0);
  const auto changedMesh = std::make_shared<Mesh>(CubeMesh()->Data());
  auto& parent = *SceneObject::Create("parent");
  auto& childRenderer = AddShape(CubeMesh(), pointOutOfView, "Standard", RED);
  childRenderer.Object().SetParent(&parent);
  auto& swappedRenderer = AddShape(CubeMesh(), pointOutOfView, "Standard", RED);
  AddShape(changedMesh, pointOutOfView, "Standard", RED);
  auto& hiddenRenderer = AddShape(CubeMesh(), {0, 0, 10}, "Standard", RED);
  hiddenRenderer.SetEnabled(false);
  auto& textRenderer = SceneObject::Create("text")->Add<TextRenderer>();
  // The short text ends far left of the view. With 400 letters it grows to both sides of its
  // centre and reaches into the view.
  textRenderer.Object().SetPosition({-20, 0, 10});
  textRenderer.SetText("i");
  auto& lineRenderer = SceneObject::Create("line")->Add<LineRenderer>();
  // Points is a plain field, so writing to it calls no method that could report the change.
  lineRenderer.Points = {pointOutOfView, pointOutOfView + UP};
  auto& movableRoot = *SceneObject::Create("movable root");
  movableRoot.SetAsMovableRoot();
  AddShape(CubeMesh(), pointOutOfView, "Standard", RED).Object().SetParent(&movableRoot);
  const auto countDrawnObjects = [this] {
    Draw();
    return LastDrawStatistics().ObjectCount;
  };
  // Everything is out of view at first, except for one cube that is disabled.
  ASSERT_EQ(countDrawnObjects(), 0);
  const std::vector<std::pair<const char*, std::function<void()>>> changes{
      {"its parent moves", [&] { parent.SetPosition(-100.0f * RIGHT); }},
      {"another mesh", [&] { swappedRenderer.SetSharedMesh(std::make_shared<Mesh>(shiftedCube)); }},
      {"its mesh changes", [&] { changedMesh->SetData(shiftedCube); }},
      {"enabled", [&] { hiddenRenderer.SetEnabled(true); }},
      {"a longer text", [&] { textRenderer.SetText(std::string(400, 'w')); }},
      {"a line's field", [&] { lineRenderer.Points[0].x = 0; }},
      {"its movable root turns",
       [&] {
         // Seen from the origin, the cube at (100, 0, 10) lies atan(100 / 10) = 84.3° to the
         // right. Turning the root by -84° brings it almost straight ahead.
         movableRoot.SetLocalEuler({0, -84, 0});
       }},
  };
  int drawnObjectCount = 0;
  for (const auto& [name, change] : changes) {
    change();
    EXPECT_EQ(countDrawnObjects(), ++drawnObjectCount) << name;
  }
  // After many renderers were removed, changes of the remaining renderers must still be noticed.
  std::vector<Ref<SceneObject>> removedObjects;
  for (int i = 0; i < 50; ++i) removedObjects.push_back(&AddShape(CubeMesh(), {0, 0, 10}, "Standard", RED).Object());
  // Added after the 50 cubes that are destroyed below, so its place among the renderers can shift
  // when they go.
  auto& lastRenderer = AddShape(CubeMesh(), pointOutOfView, "Standard", RED);
  EXPECT_EQ(countDrawnObjects(), drawnObjectCount + 50);
  for (const auto& object : removedObjects) DestroyNow(object);
  EXPECT_EQ(countDrawnObjects(), drawnObjectCount);
  lastRenderer.Object().SetPosition({0, 0, 10});
  EXPECT_EQ(countDrawnObjects(), drawnObjectCount + 1);
}

TEST_F(SceneDrawing, ChangingOwnMaterialKeepsSharedMaterial) {
  auto& originalRenderer = AddShape(CubeMesh(), {0, 0, 5}, "Standard", RED);
  auto& otherRenderer = AddShape(CubeMesh(), {0, 0, 5}, "Standard", RED);
  otherRenderer.SetSharedMaterial(originalRenderer.SharedMaterial());
  // The copy shares its material with the original, which the change to blue below makes visible.
  const auto copiedObject = Copy(originalRenderer.Object());
  // The first use of OwnMaterial must separate this renderer from the shared material. Otherwise
  // the original would turn green as well.
  otherRenderer.OwnMaterial().SetMainColour(GREEN);
  EXPECT_EQ(originalRenderer.SharedMaterial()->MainColour(), RED);
  originalRenderer.SharedMaterial()->SetMainColour(BLUE);
  EXPECT_EQ(copiedObject->Get<MeshRenderer>()->SharedMaterial()->MainColour(), BLUE);
  EXPECT_EQ(otherRenderer.SharedMaterial()->MainColour(), GREEN);
  // Changing the shader must keep the values that are already set in the material.
  otherRenderer.OwnMaterial().SetShader("Highlight");
  EXPECT_EQ(otherRenderer.SharedMaterial()->MainColour(), GREEN);
}

TEST_F(SceneDrawing, ReadsPixelsOfTargetTextures) {
  SceneCamera.TargetTexture = Texture::CreateTarget(64, 32);
  SceneCamera.ClearColour = TRANSPARENT;
  AddShape(QuadMesh(), {0, 0.5f, 2}, "Sprite", GREEN.WithAlpha(0.5f));
  SceneCamera.DrawNow();
  // The middle of the target is at row 16. The quad reaches from 0 to 1 m above the view axis, so
  // row 20 lies on it and row 10 below it.
  const Colour colourOnShape = SceneCamera.TargetTexture->Pixels().PixelAt(32, 20),
               colourBesideShape = SceneCamera.TargetTexture->Pixels().PixelAt(32, 10);
  EXPECT_NEAR(colourOnShape.G, 1, 0.01);  // not darkened by the transparent background
  EXPECT_NEAR(colourOnShape.A, 0.5, 0.01);
  EXPECT_EQ(colourBesideShape, TRANSPARENT);
}

TEST_F(SceneDrawing, DrawsTheCameraImageAsBackground) {
  SceneCamera.ClearMode = Camera::Clear::Background;
  // As long as no camera image is set, the normal clear colour fills the background.
  EXPECT_EQ(ToText(Draw().PixelAt(160, 120)), BACKGROUND_COLOUR);
  SetCameraBackground(std::make_shared<Texture>(Image(2, 2, GREEN)));
  EXPECT_EQ(Draw().PixelAt(160, 120), GREEN);
  SetCameraBackground(nullptr);
  EXPECT_EQ(ToText(Draw().PixelAt(160, 120)), BACKGROUND_COLOUR);
}

TEST_F(SceneDrawing, NewGraphicsContextRestoresDecodedTextures) {
  const TexturePtr picture = Texture::Decode(EncodePng(Image(2, 2, GREEN)));
  SceneCamera.ClearMode = Camera::Clear::Background;
  SetCameraBackground(picture);
  // The first round draws in the original context, the second in a renewed one, where the texture
  // must be uploaded again from its decoded source.
  for (int device = 0; device < 2; ++device) {
    EXPECT_EQ(Draw().PixelAt(160, 120), GREEN);
    EXPECT_EQ(picture->Pixels().PixelAt(1, 1), GREEN);
    RenewContext();
  }
}

// A video may have another aspect ratio than the screen, and then shows only the middle of the screen. The scene must
// still match the camera image, even if the phone's camera image or projection is wider or higher than the screen.
TEST_F(SceneDrawing, CropsTheCameraImageToTheTarget) {
  constexpr int WIDTH = 320, HEIGHT = 240, SQUARE_SIDE = 40;
  using Size = std::pair<int, int>;
  constexpr Size SCREEN_SIZE(WIDTH, HEIGHT), WIDER_SIZE(480, HEIGHT), HIGHER_SIZE(WIDTH, 360);
  SceneCamera.ClearMode = Camera::Clear::Background;
  // Saved before the loop, because setting Projection below changes what ProjectionMatrix returns.
  const Matrix4 screenProjection = SceneCamera.ProjectionMatrix();
  // This point in the scene lies on the upper right corner of the red square, pixel (180, 140) of
  // the screen. It must stay on that corner for all combinations of sizes.
  const Vector3 squareCorner =
      SceneCamera.ScreenToWorld({WIDTH / 2 + SQUARE_SIDE / 2, HEIGHT / 2 + SQUARE_SIDE / 2, 10});
  for (const auto& [pictureSize, projectionSize] :
       {std::pair(SCREEN_SIZE, SCREEN_SIZE), std::pair(WIDER_SIZE, SCREEN_SIZE), std::pair(HIGHER_SIZE, SCREEN_SIZE),
        std::pair(SCREEN_SIZE, WIDER_SIZE), std::pair(HIGHER_SIZE, HIGHER_SIZE)}) {
    Image cameraImage(pictureSize.first, pictureSize.second, GREEN);
    for (int y = -SQUARE_SIDE / 2; y < SQUARE_SIDE / 2; ++y)
      for (int x = -SQUARE_SIDE / 2; x < SQUARE_SIDE / 2; ++x)
        cameraImage.SetPixel(cameraImage.Width / 2 + x, cameraImage.Height / 2 + y, RED);
    SetCameraBackground(std::make_shared<Texture>(cameraImage));
    // A projection for a wider screen shows more at the sides, so x shrinks. With a width of 480
    // the corner moves from 20 / 160 = 0.125 to 0.083 of the half width, which is still 20 pixels
    // from the centre.
    SceneCamera.Projection =
        glm::scale(Matrix4(1), {float(WIDTH) / projectionSize.first, float(HEIGHT) / projectionSize.second, 1}) *
        screenProjection;
    // The scale is the larger of the two size ratios, so that the image fills the target and the
    // rest is cut off. For 240 × 480 the ratios are 0.75 and 2; at scale 2 only 120 of the 320
    // columns remain visible.
    for (const auto& [targetWidth, targetHeight, targetScale] :
         {std::tuple(240, 480, 2.0f), std::tuple(640, 240, 2.0f), std::tuple(160, 120, 0.5f)}) {
      SCOPED_TRACE(::testing::Message() << "picture " << pictureSize.first << " x " << pictureSize.second
                                        << ", projection " << projectionSize.first << " x " << projectionSize.second
                                        << ", target " << targetWidth);
      SceneCamera.TargetTexture = Texture::CreateTarget(targetWidth, targetHeight);
      SceneCamera.DrawNow();
      const Image targetImage = SceneCamera.TargetTexture->Pixels();
      const auto colourAt = [&](float x, float y) {  // x and y in pixels of the camera image, from its centre
        return ToText(targetImage.PixelAt(targetWidth / 2 + static_cast<int>(x * targetScale),
                                          targetHeight / 2 + static_cast<int>(y * targetScale)));
      };
      // The checks stay 3 camera pixels away from the edge of the square, where smoothing could
      // mix red and green.
      constexpr float OFFSET_INSIDE = SQUARE_SIDE / 2 - 3, OFFSET_OUTSIDE = SQUARE_SIDE / 2 + 3;
      EXPECT_EQ(colourAt(OFFSET_INSIDE, OFFSET_INSIDE), ToText(RED));
      EXPECT_EQ(colourAt(OFFSET_OUTSIDE, 0), ToText(GREEN));
      EXPECT_EQ(colourAt(0, OFFSET_OUTSIDE), ToText(GREEN));
      const Vector2 cornerFromCentre =
          Vector2(SceneCamera.WorldToScreen(squareCorner)) - Vector2(targetWidth, targetHeight) / 2.0f;
      EXPECT_LT(glm::distance(cornerFromCentre, Vector2(SQUARE_SIDE / 2 * targetScale)), 0.1f);
    }
  }
  SetCameraBackground(nullptr);
}

TEST_F(SceneDrawing, DrawsSpritesUprightWithoutDarkRim) {
  Image picture(2, 2, TRANSPARENT);
  picture.SetPixel(0, 1, RED);  // top left
  auto& sprite = SceneObject::Create("sprite")->Add<SpriteRenderer>();
  sprite.Sprite = std::make_shared<Texture>(picture);
  // With one pixel per metre the sprite measures 2 × 2 m, from -1 to 1 in both directions. Its red
  // pixel fills the upper left square metre.
  sprite.PixelsPerMetre = 1;
  sprite.Object().SetPosition({0, 0, 4});
  // On red even a slightly darkened rim shows up. It would appear if the filter mixed in the
  // colour of transparent pixels without regard to their alpha.
  SceneCamera.ClearColour = RED;
  const Image imageOnRed = Draw();
  // The sprite's red pixel fades into the red background, so no pixel may be darker.
  for (int x = 100; x < 220; ++x) ASSERT_EQ(imageOnRed.PixelAt(x, 150), RED) << x;
  SceneCamera.ClearColour = BLACK;
  const Image imageOnBlack = Draw();
  EXPECT_EQ(ColourAt(imageOnBlack, {-0.9f, 0.9f, 4}), ToText(RED));
  EXPECT_EQ(ColourAt(imageOnBlack, {0.9f, 0.9f, 4}), ToText(BLACK));
  EXPECT_EQ(ColourAt(imageOnBlack, {-0.9f, -0.9f, 4}), ToText(BLACK));
}

TEST_F(SceneDrawing, ConvertsScreenPointsToWorldAndBack) {
  // A turned and tilted camera away from the origin reveals swapped axes or signs, which a camera
  // in its default position could hide.
  CameraObject->SetPosition({3, 1.5f, -2});
  CameraObject->SetEuler({10, 200, 5});
  for (const bool isOrthographic : {false, true}) {
    SceneCamera.IsOrthographic = isOrthographic;
    for (const float distance : {1.0f, 8.0f, 90.0f}) {
      // The point is given in the camera's own axes, so its depth is exactly the distance, and
      // WorldToScreen must return that as z.
      const Vector3 position = CameraObject->ToWorld({0.1f * distance, -0.2f * distance, distance});
      const Vector3 pixel = SceneCamera.WorldToScreen(position);
      EXPECT_NEAR(pixel.z, distance, 1e-4 * distance);
      EXPECT_LT(glm::distance(SceneCamera.ScreenToWorld(pixel), position), 2e-5f * distance);
      const Ray ray = SceneCamera.ScreenRay(Vector2(pixel));
      // For a direction of length 1, this cross product is as long as the distance between the
      // point and the ray. The tolerance grows with the distance, as float errors do.
      EXPECT_LT(glm::length(glm::cross(ray.Direction, position - ray.Origin)), 2e-5f * distance);
    }
  }
  // A point behind the camera has a negative depth. The camera is still orthographic here, after
  // the last round of the loop.
  EXPECT_LT(SceneCamera.WorldToScreen(CameraObject->ToWorld({0, 0, -5})).z, 0);
}

TEST_F(SceneDrawing, LinesKeepTheirWidthInBends) {
  auto& lineRenderer = SceneObject::Create("line")->Add<LineRenderer>();
  lineRenderer.Points = {{-2, -1, 5}, {0, -1, 5}, {0, 1, 5}};
  // The line reaches 0.25 m to each side. Its lower part covers the heights from -1.25 to -0.75 m,
  // so -0.8 lies inside and -0.7 outside.
  lineRenderer.StartWidth = lineRenderer.EndWidth = 0.5f;
  lineRenderer.StartColour = lineRenderer.EndColour = RED;
  Image image = Draw();
  EXPECT_EQ(ColourAt(image, {-1, -0.8f, 5}), ToText(RED));
  EXPECT_EQ(ColourAt(image, {-1, -0.7f, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(ColourAt(image, {0.2f, -1.2f, 5}), ToText(RED));  // the outer corner of the bend
  EXPECT_EQ(ColourAt(image, {0.2f, 0.9f, 5}), ToText(RED));
  // With fewer points than before, nothing of the old line may remain, such as its part at (-1,
  // -1).
  lineRenderer.Points = {{-2, 1, 5}, {2, 1, 5}};
  image = Draw();
  EXPECT_EQ(ColourAt(image, {-1, -1, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(ColourAt(image, {1, 1, 5}), ToText(RED));
}

TEST_F(SceneDrawing, DrawsOutlinesThroughNearerObjects) {
  AddShape(QuadMesh(), {0, 0, 4}, "Outline", GREEN).SharedMaterial()->SetFloat("_OutlineWidth", 6);
  // The red quad is drawn before the outline. It is nearer and looks twice as large, so it covers
  // the green quad and the surroundings of its edge.
  AddShape(QuadMesh(), {0, 0, 2}, "Highlight", RED).SharedMaterial()->SetRenderQueue(QUEUE_GEOMETRY);
  const Image image = Draw();
  const Vector3 edgePixel = SceneCamera.WorldToScreen({0.5f, 0, 4});
  const int edgeX = static_cast<int>(edgePixel.x), edgeY = static_cast<int>(edgePixel.y);
  // The outline is 6 pixels wide: 3 pixels outside the edge it is green, 9 pixels outside it has
  // ended. Inside the edge nothing green may appear.
  EXPECT_EQ(image.PixelAt(edgeX + 3, edgeY), GREEN);
  EXPECT_EQ(image.PixelAt(edgeX - 3, edgeY), RED);
  EXPECT_EQ(image.PixelAt(edgeX + 9, edgeY), RED);
}

TEST_F(SceneDrawing, DrawsCubeTextureRoundTheCamera) {
  constexpr Colour YELLOW{1, 1, 0};
  const auto cubeTexture = Texture::CreateCube(4);
  Image southFace(4, 4, RED);
  for (int x = 0; x < 4; ++x)
    southFace.SetPixel(x, 0, GREEN), southFace.SetPixel(x, 1, GREEN);  // the lower half of the picture
  // Faces are seen in the direction opposite to their names: PositiveZ when looking towards -z,
  // PositiveX towards -x and NegativeY upwards. The camera angles below turn to these directions.
  cubeTexture->SetFace(CubeFace::PositiveZ, southFace);
  cubeTexture->SetFace(CubeFace::PositiveX, Image(4, 4, YELLOW));  // shown in the west
  cubeTexture->SetFace(CubeFace::NegativeY, Image(4, 4, BLUE));    // shown above the camera
  // The camera stands in the centre of the sphere, so the shader must draw the inside.
  auto& panorama = AddShape(SphereMesh(), {0, 0, 0}, "Panorama", WHITE);
  panorama.SharedMaterial()->SetTexture("_Cube", cubeTexture);
  CameraObject->SetEuler({0, 180, 0});
  const Image southView = Draw();
  EXPECT_EQ(southView.PixelAt(160, 200), RED);
  EXPECT_EQ(southView.PixelAt(160, 40), GREEN);
  CameraObject->SetEuler({0, 270, 0});
  EXPECT_EQ(Draw().PixelAt(160, 120), YELLOW);
  CameraObject->SetEuler({270, 0, 0});
  EXPECT_EQ(Draw().PixelAt(160, 120), BLUE);
}

TEST_F(SceneDrawing, DrawsLatinCyrillicAndChineseText) {
  const auto countBrightPixels = [&](const char* text, const Vector3& position, float size) {
    auto& renderer = SceneObject::Create("text")->Add<TextRenderer>();
    renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Centre, .Wrap = false});
    renderer.SetText(text);
    renderer.Object().SetPosition(position);
    const Image image = Draw();
    // Removed at once, so that the next count contains only the pixels of its own text.
    DestroyNow(&renderer.Object());
    int brightPixelCount = 0;
    for (int x = 0; x < image.Width; ++x)
      for (int y = 0; y < image.Height; ++y) brightPixelCount += image.PixelAt(x, y).R > 0.8f;
    return brightPixelCount;
  };
  for (const char* text : {"Valve", "Вода", "水道"}) {
    // A size of 0.1 at 1 m and a size of 5 at 50 m fill the same angle, so both must light up
    // nearly the same number of pixels.
    const int nearPixelCount = countBrightPixels(text, {0, 0, 1}, 0.1f);
    EXPECT_GT(nearPixelCount, 100) << text;
    // The text is as sharp at 50 m as at 1 m.
    EXPECT_NEAR(countBrightPixels(text, {0, 0, 50}, 5), nearPixelCount, nearPixelCount * 0.02) << text;
  }
}

}  // namespace
}  // namespace plom
