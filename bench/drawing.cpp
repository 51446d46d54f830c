// What a frame costs with many things in the scene.
#include <benchmark/benchmark.h>

#include "DrawList.h"
#include "OffscreenContext.h"
#include "Renderer.h"
#include "Scene.h"
#include "TestRig.h"
#include "Text3d.h"

namespace {

using namespace plom;

void FillScene(int count, bool haveOwnMeshes = false) {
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
    const MeshPtr mesh = i % 2 ? CubeMesh() : QuadMesh();
    renderer.SetSharedMesh(haveOwnMeshes ? std::make_shared<Mesh>(*mesh) : mesh);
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
  if (!state.range(1)) camera.Object().SetEuler({0, 180, 0});
  DrawList list;
  for (auto _ : state) list.Fill(camera);
  ReportPerObject(state);
}
BENCHMARK(ListObjects)
    ->ArgNames({"", "inView"})
    ->ArgsProduct({{500, 5000}, {0, 1}})
    ->Args({20000, 0})
    ->Unit(benchmark::kMicrosecond);

// The whole frame, the software driver's work included. Drawn pipes have meshes of their own.
void DrawObjects(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext context(64, 64);
  FillScene(static_cast<int>(state.range(0)), state.range(1));
  for (auto _ : state) DrawFrame({});
  state.counters["calls"] = LastDrawStatistics().DrawCalls;
  ReportPerObject(state);
}
BENCHMARK(DrawObjects)->ArgNames({"", "ownMeshes"})->ArgsProduct({{500, 5000}, {0, 1}})->Unit(benchmark::kMicrosecond);

// The frame in which an office's photo of 50 megapixels appears, once a job has read it.
void ShowPhoto(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext context(64, 64);
  FillScene(1);
  const std::string file = EncodeJpg(Image(8660, 5773, {0, 1, 0, 1}));
  for (auto _ : state) {
    state.PauseTiming();
    const TexturePtr photo = Texture::Decode(file);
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

void LayOutCutName(benchmark::State& state) {
  const TextFormat format{.Size = 14, .Wrap = false, .Overflow = TextFormat::TextOverflow::Ellipsis};
  for (auto _ : state) benchmark::DoNotOptimize(LayOutText("Absperrschieber mit Einbauform 081", format, {100, 0}));
}
BENCHMARK(LayOutCutName)->Unit(benchmark::kMicrosecond);

}  // namespace
