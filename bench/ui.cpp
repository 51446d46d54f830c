// Measures how long it takes
// - to paint a canvas with 1,000 images and 10 textures, after a change and without a change,
// - to scroll a list,
// - to handle a frame without touches, while 20,000 objects could receive touches.
#include <benchmark/benchmark.h>

#include "OffscreenContext.h"
#include "Phone.h"
#include "Screen.h"
#include "TestRig.h"
#include "Widgets.h"

namespace {

using namespace plom;

// The two counts set the mix of textures: images i and i + 10 share a texture.
constexpr int IMAGE_COUNT = 1000, TEXTURE_COUNT = 10;

// The textures have equal pixels but are ten separate objects, so images differ by texture object,
// not by looks.
std::vector<TexturePtr> CreateTextures() {
  std::vector<TexturePtr> textures;
  for (int i = 0; i < TEXTURE_COUNT; ++i) textures.push_back(std::make_shared<Texture>(Image(8, 8, WHITE)));
  return textures;
}

// Returns a reference while the local handle ends here, so the object must be kept alive
// elsewhere. The benchmarks create their TestRig before calling this.
SceneObject& AddCanvas() {
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  return *canvas;
}

// Fills the canvas with images. Adjacent images have different textures, like the symbols of a legend.
void FillWithImages(SceneObject& canvas) {
  const auto textures = CreateTextures();
  auto& grid = AddImage(canvas, "Area", FIELD_COLOUR);
  RectOf(grid.Object()).FillParent();
  grid.Object().Add<GridLayout>().CellSize = {7, 7};
  // Image 9 gets texture 9 and image 10 gets texture 0 again, so two consecutive images never
  // share one.
  for (int i = 0; i < IMAGE_COUNT; ++i)
    AddImage(grid.Object(), "Image", WHITE, textures[static_cast<std::size_t>(i % TEXTURE_COUNT)]);
}

// Fills the canvas with cards, each with an image and a caption. Cards, texts and images overlap.
void FillWithCards(SceneObject& canvas) {
  const auto textures = CreateTextures();
  auto& grid = AddImage(canvas, "Area", FIELD_COLOUR);
  RectOf(grid.Object()).FillParent();
  grid.Object().Add<GridLayout>().CellSize = {9, 7};
  for (int i = 0; i < IMAGE_COUNT; ++i) {
    auto& card = AddImage(grid.Object(), "Card", WHITE);
    card.SetSprite(RoundedSprite(2));
    auto& image = AddImage(card.Object(), "Image", WHITE, textures[static_cast<std::size_t>(i % TEXTURE_COUNT)]);
    RectOf(image.Object()).FillParent(1, 1, 1, 1);
    // The captions repeat after 100 cards: card 123 shows "23".
    auto& text = AddText(card.Object(), "Text", std::to_string(i % 100), {.Size = 4});
    RectOf(text.Object()).FillParent();
  }
}

// Taking the fill function as a template argument gives both contents the same timed loop.
template <void (*FillCanvas)(SceneObject&)>
void RepaintCanvas(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext offscreenContext(400, 400);
  SceneObject& canvas = AddCanvas();
  FillCanvas(canvas);
  for (auto _ : state) {
    // Without this, iterations after the first would measure a canvas that has not changed.
    canvas.MarkSubtreeChanged();
    benchmark::DoNotOptimize(PaintCanvases());
  }
  // Draws once after the timed loop, because the loop paints without drawing and the counter below
  // reads the statistics of the last draw.
  DrawFrame(PaintCanvases());
  state.counters["calls"] = LastDrawStatistics().DrawCallCount;
}
BENCHMARK(RepaintCanvas<FillWithImages>)->Unit(benchmark::kMicrosecond);
BENCHMARK(RepaintCanvas<FillWithCards>)->Unit(benchmark::kMicrosecond);

void DrawUnchangedCanvas(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext offscreenContext(400, 400);
  FillWithImages(AddCanvas());
  // Nothing marks the canvas as changed, so iterations after the first repeat the same picture.
  // Unlike RepaintCanvas, this times the drawing too.
  for (auto _ : state) DrawFrame(PaintCanvases());
}
BENCHMARK(DrawUnchangedCanvas)->Unit(benchmark::kMicrosecond);

void ScrollList(benchmark::State& state) {
  TestRig rig;
  SceneObject& canvas = AddCanvas();
  auto& scrollView = AddScrollView(canvas, "List");
  RectOf(scrollView.Object()).FillParent();
  // The benchmark argument is the number of rows: 20, 200 or 2000.
  for (int i = 0; i < state.range(0); ++i)
    AddButton(scrollView.Content->Object(), "Row", "Row " + std::to_string(i))
        .Object()
        .GetOrAdd<LayoutElement>()
        .PreferredSize = {-1, 50};
  // Paints once before timing, so that the loop does not include the first painting of the new
  // rows.
  PaintCanvases();
  float scrollOffset = 0;
  for (auto _ : state) {
    // The offset runs 3, 6, ... 999, 1002 and then returns to 0, so it changes in every iteration.
    scrollOffset = scrollOffset > 1000 ? 0 : scrollOffset + 3;
    scrollView.Content->SetAnchoredPosition({0, scrollOffset});
    benchmark::DoNotOptimize(PaintCanvases());
  }
}
BENCHMARK(ScrollList)->Arg(20)->Arg(200)->Arg(2000)->Unit(benchmark::kMicrosecond);

class NoTouches : public ITouches {
 public:
  // Returns a reference to an empty member, valid as long as this object lives.
  const std::vector<Touch>& Touches() const override { return _touches; }
  const std::vector<KeyInput>& Keys() const override { return _keys; }
  float WheelSteps() const override { return 0; }

 private:
  std::vector<Touch> _touches;
  std::vector<KeyInput> _keys;
};

void HandleFrameWithoutTouches(benchmark::State& state) {
  TestRig rig;
  SetCurrentPhone({.Touches = std::make_shared<NoTouches>()});
  // The objects are created before the loop, so their creation is not timed.
  for (int i = 0; i < 20000; ++i) SceneObject::Create("Thing")->Add<PointerTracker>();
  for (auto _ : state) HandleTouches();
}
BENCHMARK(HandleFrameWithoutTouches)->Unit(benchmark::kMicrosecond);

}  // namespace
