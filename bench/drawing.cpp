// How long it takes to draw a frame with many objects.
#include <benchmark/benchmark.h>

#include "DrawList.h"
#include "OffscreenContext.h"
#include "Renderer.h"
#include "Scene.h"
#include "TestRig.h"
#include "Text3d.h"

namespace {

using namespace plom;

void AddCameraAndObjects(int objectCount, bool hasOwnMeshes = false) {
  const auto camera = SceneObject::Create("eye");
  camera->Add<Camera>();
  const auto materials = [] {
    std::vector<MaterialPtr> newMaterials;
    for (int i = 0; i < 10; ++i) {
      newMaterials.push_back(std::make_shared<Material>("Standard"));
      newMaterials.back()->SetMainColour({i / 10.0f, 1, 0, 1});
    }
    return newMaterials;
  }();
  for (int i = 0; i < objectCount; ++i) {
    const auto object = SceneObject::Create("thing");
    object->SetPosition({i % 71 - 35, i / 71 - 35, 100});
    auto& renderer = object->Add<MeshRenderer>();
    const MeshPtr mesh = i % 2 ? CubeMesh() : QuadMesh();
    renderer.SetSharedMesh(hasOwnMeshes ? std::make_shared<Mesh>(*mesh) : mesh);
    renderer.SetSharedMaterial(materials[static_cast<std::size_t>(i % 10)]);
  }
}

void ReportTimePerObject(benchmark::State& state) {
  state.counters["perObject"] = benchmark::Counter(
      static_cast<double>(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Measures the engine's own part of the work for a frame: it finds, sorts and groups the objects in view.
void FillDrawList(benchmark::State& state) {
  TestRig rig;
  AddCameraAndObjects(static_cast<int>(state.range(0)));
  const Camera& camera = *FindObject("eye")->Get<Camera>();
  if (!state.range(1)) camera.Object().SetEuler({0, 180, 0});
  DrawList drawList;
  for (auto _ : state) drawList.CollectItemsInView(camera);
  ReportTimePerObject(state);
}
BENCHMARK(FillDrawList)
    ->ArgNames({"", "inView"})
    ->ArgsProduct({{500, 5000}, {0, 1}})
    ->Args({20000, 0})
    ->Unit(benchmark::kMicrosecond);

// Draws complete frames, including the work of the software driver. With ownMeshes = 1, each object has its own mesh,
// like the pipes in the application.
void DrawObjects(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext offscreenContext(64, 64);
  AddCameraAndObjects(static_cast<int>(state.range(0)), state.range(1));
  for (auto _ : state) DrawFrame({});
  state.counters["calls"] = LastDrawStatistics().DrawCallCount;
  ReportTimePerObject(state);
}
BENCHMARK(DrawObjects)->ArgNames({"", "ownMeshes"})->ArgsProduct({{500, 5000}, {0, 1}})->Unit(benchmark::kMicrosecond);

// Measures the frame in which a photo of 50 megapixels first appears. Its decoding is not included.
void ShowPhoto(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext offscreenContext(64, 64);
  AddCameraAndObjects(1);
  const std::string jpgFile = EncodeJpg(Image(8660, 5773, {0, 1, 0, 1}));
  for (auto _ : state) {
    state.PauseTiming();
    const TexturePtr photo = Texture::Decode(jpgFile);
    state.ResumeTiming();
    FindObject("thing")->Get<MeshRenderer>()->OwnMaterial().SetMainTexture(photo);
    DrawFrame({});
  }
}
BENCHMARK(ShowPhoto)->Unit(benchmark::kMillisecond)->Iterations(5);

void LayOutParagraph(benchmark::State& state) {
  const std::string text = "A longer text that wraps at the end of its line, with Вода и газ and 水道管の文章。";
  for (auto _ : state) benchmark::DoNotOptimize(LayOutText(text, {.Size = 14}, {200, 0}));
}
BENCHMARK(LayOutParagraph)->Unit(benchmark::kMicrosecond);

void LayOutShortenedName(benchmark::State& state) {
  const TextFormat textFormat{.Size = 14, .Wrap = false, .Overflow = TextFormat::TextOverflow::Ellipsis};
  for (auto _ : state) benchmark::DoNotOptimize(LayOutText("Absperrschieber mit Einbauform 081", textFormat, {100, 0}));
}
BENCHMARK(LayOutShortenedName)->Unit(benchmark::kMicrosecond);

}  // namespace
