// A hall of 200,000 triangles from its bytes to what stands in the scene, in each format, beside a bare copy of the
// bytes; and the longest frame while it is built.
#include <benchmark/benchmark.h>

#include "DemoBuilding.h"
#include "MeshConverters.h"
#include "Renderer.h"
#include "RunningApplication.h"

namespace {

using namespace plom;

struct Model {
  BimNodeViewModel Node;
  NodeResources Resources;
  std::size_t Triangles;
};

template <class Converter>
Model MakeModel(bool isInteractive) {
  const DemoBuilding hall;
  Model model{{}, {}, hall.TriangleCount()};
  model.Node.IsInteractive = isInteractive;
  const auto share = [](std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); };
  if constexpr (std::is_same_v<Converter, I3sMeshConverter>) {
    model.Node.Metadata = FromJson<BimNodeMetadataViewModel>(
        R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":256}}})");
    model.Resources = {share(hall.I3sMesh()), share(hall.I3sTexture())};
  } else if constexpr (std::is_same_v<Converter, IModelConverter>) {
    model.Resources.Mesh = share(hall.IModel());
  } else {
    model.Resources.Mesh = share(hall.Glb());
  }
  return model;
}

template <class Converter>
void FromBytesToScene(benchmark::State& state) {
  TestRig rig;
  const Model model = MakeModel<Converter>(state.range(0) != 0);
  const Converter converter;
  for (auto _ : state) {
    const auto root = SceneObject::Create("model");
    for (const auto& convert : converter.Plan(model.Node, model.Resources))
      for (const ConvertedMesh& mesh : convert()) {
        SceneObject::Create(mesh.ElementId, &*root)->Add<MeshRenderer>().SetSharedMesh(mesh.Shape);
        for (const MaterialDescription& look : mesh.SubmeshMaterials)
          for (const TextureMap& map : look.Maps)
            if (map.Picture) benchmark::DoNotOptimize(map.Picture->Pixels().Rgba.data());
      }
    state.PauseTiming();
    DestroyNow(root);
    rig.RunFrames();
    state.ResumeTiming();
  }
  state.counters["triangles"] =
      benchmark::Counter(static_cast<double>(model.Triangles * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(FromBytesToScene<I3sMeshConverter>)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(FromBytesToScene<IModelConverter>)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(FromBytesToScene<GlbModelConverter>)->Arg(1)->Unit(benchmark::kMillisecond);

template <class Converter>
void BareCopy(benchmark::State& state) {
  const Model model = MakeModel<Converter>(true);
  for (auto _ : state) {
    std::string copy(*model.Resources.Mesh);
    benchmark::DoNotOptimize(copy.data());
  }
  state.counters["triangles"] =
      benchmark::Counter(static_cast<double>(model.Triangles * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(BareCopy<I3sMeshConverter>)->Unit(benchmark::kMillisecond);
BENCHMARK(BareCopy<IModelConverter>)->Unit(benchmark::kMillisecond);
BENCHMARK(BareCopy<GlbModelConverter>)->Unit(benchmark::kMillisecond);

// A user who stands before one of the station's halls, that many metres to the east, until the whole hall stands.
void LongestFrame(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    folder.Write("hall.scenario", Format("site 51.50070 -0.12460 46.0\nwalk 0 {0} -20 0 8\n", state.range(0)));
    RunningApplication application({}, folder / "hall.scenario");
    if (!application.RunUntil("LOAD START")) return state.SkipWithError("The models do not come.");
    const FramesWork work = WorkUntil(application, "LOAD FINISHED");
    if (application.Rig.LogCount("Unable to load") > 0) return state.SkipWithError("A model could not be loaded.");
    state.SetIterationTime(work.All / 1000);
    state.counters["longest_frame_ms"] = work.Longest;
  }
}
BENCHMARK(LongestFrame)
    ->ArgName("east")
    ->Arg(255)  // I3S, an object for each part
    ->Arg(415)  // I3S in one piece
    ->Arg(575)  // iModel
    ->Arg(735)  // GLB
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
