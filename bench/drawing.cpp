// What a frame costs: many things in the scene, and a canvas of many small images.
#include <benchmark/benchmark.h>

#include "DrawList.h"
#include "OffscreenContext.h"
#include "Renderer.h"
#include "Scene.h"
#include "TestRig.h"
#include "Text3d.h"

namespace {

using namespace plom;

void FillScene(int count) {
  const auto eye = SceneObject::Create("eye");
  eye->Add<Camera>();
  const auto materials = [] {
    std::vector<MaterialPtr> made;
    for (int i = 0; i < 10; ++i) {
      made.push_back(std::make_shared<Material>("Standard"));
      made.back()->SetMainColour({i / 10.0f, 1, 0, 1});
    }
    return made;
  }();
  for (int i = 0; i < count; ++i) {
    const auto object = SceneObject::Create("thing");
    object->SetPosition({i % 71 - 35, i / 71 - 35, 100});
    auto& renderer = object->Add<MeshRenderer>();
    renderer.SetSharedMesh(i % 2 ? CubeMesh() : QuadMesh());
    renderer.SetSharedMaterial(materials[static_cast<std::size_t>(i % 10)]);
  }
}

void ReportPerObject(benchmark::State& state) {
  state.counters["perObject"] = benchmark::Counter(
      static_cast<double>(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Finding, sorting and grouping what is in view: the engine's own share.
void ListObjects(benchmark::State& state) {
  TestRig rig;
  FillScene(static_cast<int>(state.range(0)));
  const Camera& camera = *FindObject("eye")->Get<Camera>();
  DrawList list;
  for (auto _ : state) list.Fill(camera);
  ReportPerObject(state);
}
BENCHMARK(ListObjects)->Arg(500)->Arg(5000)->Unit(benchmark::kMicrosecond);

// The whole frame, the software driver's work included.
void DrawObjects(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext context(64, 64);
  FillScene(static_cast<int>(state.range(0)));
  for (auto _ : state) DrawFrame({});
  state.counters["calls"] = LastDrawStatistics().DrawCalls;
  ReportPerObject(state);
}
BENCHMARK(DrawObjects)->Arg(500)->Arg(5000)->Unit(benchmark::kMicrosecond);

// A canvas as its painter hands it over: one batch for each texture.
void DrawCanvasOfImages(benchmark::State& state) {
  constexpr int IMAGES = 1000, TEXTURES = 10;
  TestRig rig;
  const OffscreenContext context;
  auto canvas = std::make_shared<CanvasDrawing>();
  canvas->Batches.resize(TEXTURES);
  for (CanvasBatch& batch : canvas->Batches) batch.Picture = std::make_shared<Texture>(Image(8, 8, WHITE));
  for (int i = 0; i < IMAGES; ++i) {
    CanvasBatch& batch = canvas->Batches[static_cast<std::size_t>(i % TEXTURES)];
    const auto first = static_cast<std::uint32_t>(batch.Vertices.size());
    for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)})
      batch.Vertices.push_back({{Vector2(i % 40, i / 40) * 8.0f + corner * 7.0f, 0}, corner, WHITE});
    for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) batch.Indices.push_back(first + index);
  }
  for (auto _ : state) DrawFrame({canvas});
  state.counters["calls"] = LastDrawStatistics().DrawCalls;
}
BENCHMARK(DrawCanvasOfImages)->Unit(benchmark::kMicrosecond);

void LayOutParagraph(benchmark::State& state) {
  const std::string text = "A longer text that wraps at the end of its line, with Вода и газ and 水道管の文章。";
  for (auto _ : state) benchmark::DoNotOptimize(LayOutText(text, {.Size = 14}, {200, 0}));
}
BENCHMARK(LayOutParagraph)->Unit(benchmark::kMicrosecond);

}  // namespace
