// What a canvas of 1,000 images in 10 textures costs: painted anew after a change, and standing still.
#include <benchmark/benchmark.h>

#include "OffscreenContext.h"
#include "TestRig.h"
#include "Widgets.h"

namespace {

using namespace plom;

constexpr int IMAGES = 1000, TEXTURES = 10;

std::vector<TexturePtr> Pictures() {
  std::vector<TexturePtr> pictures;
  for (int i = 0; i < TEXTURES; ++i) pictures.push_back(std::make_shared<Texture>(Image(8, 8, WHITE)));
  return pictures;
}

SceneObject& AddCanvas() {
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  return *canvas;
}

// Neighbours differ, as the symbols of a legend do.
void FillWithImages(SceneObject& canvas) {
  const auto pictures = Pictures();
  auto& area = AddImage(canvas, "Area", FIELD_COLOUR);
  RectOf(area.Object()).Stretch();
  area.Object().Add<GridLayout>().CellSize = {7, 7};
  for (int i = 0; i < IMAGES; ++i)
    AddImage(area.Object(), "Image", WHITE, pictures[static_cast<std::size_t>(i % TEXTURES)]);
}

// Each on a card of its own, with a caption: cards, texts and pictures lie over each other.
void FillWithCards(SceneObject& canvas) {
  const auto pictures = Pictures();
  auto& area = AddImage(canvas, "Area", FIELD_COLOUR);
  RectOf(area.Object()).Stretch();
  area.Object().Add<GridLayout>().CellSize = {9, 7};
  for (int i = 0; i < IMAGES; ++i) {
    auto& card = AddImage(area.Object(), "Card", WHITE);
    card.SetSprite(RoundedSprite(2));
    auto& image = AddImage(card.Object(), "Image", WHITE, pictures[static_cast<std::size_t>(i % TEXTURES)]);
    RectOf(image.Object()).Stretch(1, 1, 1, 1);
    auto& text = AddText(card.Object(), "Text", std::to_string(i % 100), {.Size = 4});
    RectOf(text.Object()).Stretch();
  }
}

template <void (*Fill)(SceneObject&)>
void RepaintCanvas(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext context(400, 400);
  SceneObject& canvas = AddCanvas();
  Fill(canvas);
  for (auto _ : state) {
    canvas.SubtreeChanged();
    benchmark::DoNotOptimize(PaintCanvases());
  }
  DrawFrame(PaintCanvases());
  state.counters["calls"] = LastDrawStatistics().DrawCalls;
}
BENCHMARK(RepaintCanvas<FillWithImages>)->Unit(benchmark::kMicrosecond);
BENCHMARK(RepaintCanvas<FillWithCards>)->Unit(benchmark::kMicrosecond);

void DrawStillCanvas(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext context(400, 400);
  FillWithImages(AddCanvas());
  for (auto _ : state) DrawFrame(PaintCanvases());
}
BENCHMARK(DrawStillCanvas)->Unit(benchmark::kMicrosecond);

}  // namespace
