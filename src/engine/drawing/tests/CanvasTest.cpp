/*
 * Draws canvases made of coloured rectangles and compares single pixels of the captured screen.
 * Each test builds batches with Rectangle(), and DrawCanvas() puts them into one canvas, in the
 * order given, and draws a frame. The tests cover clipping, nested masks, depth against scene
 * objects, skipping of a hidden scene, and custom materials. Overlay canvases use screen pixels as
 * coordinates, world canvases use scene units.
 */
#include "DrawingRig.h"

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1}, GREEN{0, 1, 0, 1};

CanvasBatch Rectangle(const Vector2& minimum, const Vector2& maximum, Colour tint,
                      CanvasShader kind = CanvasShader::Image) {
  CanvasBatch batch;
  batch.Kind = kind;
  for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)})
    batch.Vertices.push_back({Vector3(glm::mix(minimum, maximum, corner), 0), corner, tint});
  // Two triangles that share the diagonal from corner 0 to corner 2.
  batch.Indices = {0, 1, 2, 0, 2, 3};
  return batch;
}

class CanvasDrawingTest : public DrawingRig {
 protected:
  Image DrawCanvas(std::vector<CanvasBatch> batches, CanvasDrawing::Space space = CanvasDrawing::Space::Overlay) {
    auto canvas = std::make_shared<CanvasDrawing>();
    canvas->DrawSpace = space;
    canvas->Batches = std::move(batches);
    return Draw({canvas});
  }
};

TEST_F(CanvasDrawingTest, DrawsAndClipsRectangles) {
  CanvasBatch clippedBatch = Rectangle({100, 100}, {200, 200}, RED);
  // Start x, start y, width and height: the rectangle keeps only y from 100 to 149, and nothing
  // left of x = 150.
  clippedBatch.ClipPixels = Vector4(150, 100, 20, 50);
  const Image image = DrawCanvas({Rectangle({10, 20}, {30, 40}, GREEN), clippedBatch});
  EXPECT_EQ(image.PixelAt(10, 20), GREEN);
  // The maximum is exclusive: a rectangle from 10 to 30 fills pixels 10 to 29.
  EXPECT_EQ(image.PixelAt(29, 39), GREEN);
  EXPECT_EQ(ToText(image.PixelAt(30, 40)), BACKGROUND_COLOUR);
  EXPECT_EQ(image.PixelAt(150, 149), RED);
  EXPECT_EQ(ToText(image.PixelAt(149, 120)), BACKGROUND_COLOUR);
  EXPECT_EQ(ToText(image.PixelAt(160, 150)), BACKGROUND_COLOUR);
}

TEST_F(CanvasDrawingTest, DrawsOnlyInsideNestedMasks) {
  Image halfOpaqueImage(2, 1, WHITE);
  halfOpaqueImage.SetPixel(1, 0, TRANSPARENT);
  CanvasBatch outerMask = Rectangle({0, 0}, {100, 100}, WHITE, CanvasShader::Mask);
  // Only pixels with x < 50 belong to this mask.
  outerMask.Texture = std::make_shared<Texture>(halfOpaqueImage, Texture::Filter::Nearest);
  // Together with the outer mask, only x from 40 to 49 remains.
  CanvasBatch innerMask = Rectangle({40, 0}, {100, 100}, WHITE, CanvasShader::Mask);
  // The depth is the number of masks already in force when the batch is drawn: 0 for the outer
  // mask, 1 for this one, 2 for content inside both.
  innerMask.MaskDepth = 1;
  CanvasBatch batchInBothMasks = Rectangle({0, 0}, {100, 50}, RED);
  batchInBothMasks.MaskDepth = 2;
  // Each unmask repeats the shape of its mask. They are drawn in reverse order, the inner one
  // first, so that content between them is still masked by the outer one.
  CanvasBatch innerUnmask = innerMask, outerUnmask = outerMask;
  innerUnmask.Kind = outerUnmask.Kind = CanvasShader::Unmask;
  CanvasBatch batchInOuterMask = Rectangle({0, 60}, {100, 80}, GREEN);
  batchInOuterMask.MaskDepth = 1;
  const Image image = DrawCanvas({outerMask, innerMask, batchInBothMasks, innerUnmask, batchInOuterMask, outerUnmask,
                                  Rectangle({0, 90}, {100, 95}, RED)});
  EXPECT_EQ(ToText(image.PixelAt(35, 20)), BACKGROUND_COLOUR);
  EXPECT_EQ(image.PixelAt(45, 20), RED);
  // Inside the inner mask, but the transparent half of the outer mask excludes it.
  EXPECT_EQ(ToText(image.PixelAt(55, 20)), BACKGROUND_COLOUR);
  EXPECT_EQ(image.PixelAt(35, 70), GREEN);
  EXPECT_EQ(ToText(image.PixelAt(55, 70)), BACKGROUND_COLOUR);
  // Visible at x = 80 only because both masks have been removed by then.
  EXPECT_EQ(image.PixelAt(80, 92), RED);
}

TEST_F(CanvasDrawingTest, NearerObjectsHideWorldCanvases) {
  AddShape(CubeMesh(), {0, 0, -1}, "Highlight", GREEN).SharedMaterial()->SetRenderQueue(QUEUE_GEOMETRY);
  CameraObject->SetPosition({0, 0, -5});
  const Image image = DrawCanvas({Rectangle({-2, -2}, {2, 2}, RED)}, CanvasDrawing::Space::World);
  // This point is on the cube's front, between the camera and the canvas at z = 0. The next point
  // is on the canvas beside the cube.
  EXPECT_EQ(ColourAt(image, {0, 0, -1.5f}), ToText(GREEN));
  EXPECT_EQ(ColourAt(image, {1.5f, 1.5f, 0}), ToText(RED));
}

TEST_F(CanvasDrawingTest, SkipsTheSceneBehindOpaqueCanvas) {
  AddShape(CubeMesh(), {0, 0, 3}, "Highlight", GREEN);
  const Vector2 screenSize = ScreenSize();
  // Draws a complete frame with this cover, because the statistics describe the last frame.
  const auto countObjectsBehind = [&](const CanvasBatch& cover) {
    DrawCanvas({cover});
    return LastDrawStatistics().ObjectCount;
  };
  EXPECT_EQ(countObjectsBehind(Rectangle({0, 0}, screenSize, RED)), 0);
  EXPECT_EQ(countObjectsBehind(Rectangle({0, 0}, screenSize, RED.WithAlpha(0.9f))), 1);
  // A strip two pixels wide stays uncovered, so the scene must be drawn.
  EXPECT_EQ(countObjectsBehind(Rectangle({0, 0}, screenSize - Vector2(2, 0), RED)), 1);
  // The canvas covers only the screen, so a camera with a target texture still draws.
  SceneCamera.TargetTexture = Texture::CreateTarget(64, 64);
  EXPECT_EQ(countObjectsBehind(Rectangle({0, 0}, screenSize, RED)), 1);
}

TEST_F(CanvasDrawingTest, DrawsWithCustomMaterial) {
  CanvasBatch batch = Rectangle({0, 0}, {100, 100}, WHITE);
  batch.CustomMaterial = std::make_shared<Material>("VertexColour");
  batch.CustomMaterial->SetMainColour(GREEN);
  // The vertices are white, so the green can come only from the material.
  EXPECT_EQ(DrawCanvas({batch}).PixelAt(50, 50), GREEN);
}

}  // namespace
}  // namespace plom
