// Measures how long it takes to convert a building model of 200,000 triangles to scene objects, for each file format.
// Also measures how long a copy of the mesh file takes, for comparison, and the frames while the application loads such
// a model.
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
  std::size_t TriangleCount;
};

template <class Converter>
Model MakeBuildingModel(bool isInteractive) {
  const DemoBuilding building;
  Model model{{}, {}, building.TriangleCount()};
  model.Node.IsInteractive = isInteractive;
  const auto makeShared = [](std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); };
  if constexpr (std::is_same_v<Converter, I3sMeshConverter>) {
    model.Node.Metadata = FromJson<BimNodeMetadataViewModel>(
        R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":256}}})");
    model.Resources = {makeShared(building.CreateI3sMesh()), makeShared(building.CreateI3sTexture())};
  } else if constexpr (std::is_same_v<Converter, IModelConverter>) {
    model.Resources.Mesh = makeShared(building.CreateIModel());
  } else {
    model.Resources.Mesh = makeShared(building.CreateGlb());
  }
  return model;
}

template <class Converter>
void ConvertModel(benchmark::State& state) {
  TestRig rig;
  const Model model = MakeBuildingModel<Converter>(state.range(0) != 0);
  const Converter converter;
  for (auto _ : state) {
    const auto modelObject = SceneObject::Create("model");
    for (const auto& conversion : converter.CreateConversions(model.Node, model.Resources))
      for (const ConvertedMesh& mesh : conversion()) {
        SceneObject::Create(mesh.ElementId, &*modelObject)->Add<MeshRenderer>().SetSharedMesh(mesh.Shape);
        for (const MaterialDescription& material : mesh.SubmeshMaterials)
          for (const TextureMap& textureMap : material.TextureMaps)
            if (textureMap.Texture) benchmark::DoNotOptimize(textureMap.Texture->Pixels().Rgba.data());
      }
    state.PauseTiming();
    DestroyNow(modelObject);
    rig.RunFrames();
    state.ResumeTiming();
  }
  state.counters["triangles"] =
      benchmark::Counter(static_cast<double>(model.TriangleCount * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(ConvertModel<I3sMeshConverter>)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(ConvertModel<IModelConverter>)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(ConvertModel<GlbModelConverter>)->Arg(1)->Unit(benchmark::kMillisecond);

template <class Converter>
void CopyBytes(benchmark::State& state) {
  const Model model = MakeBuildingModel<Converter>(true);
  for (auto _ : state) {
    std::string copy(*model.Resources.Mesh);
    benchmark::DoNotOptimize(copy.data());
  }
  state.counters["triangles"] =
      benchmark::Counter(static_cast<double>(model.TriangleCount * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(CopyBytes<I3sMeshConverter>)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyBytes<IModelConverter>)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyBytes<GlbModelConverter>)->Unit(benchmark::kMillisecond);

// Loads the hall in front of the user, and measures all frames until the hall is complete. The argument selects the
// hall: the user's position in metres east of the site's origin.
void LoadModelInApplication(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    folder.Write("hall.scenario", Format("site 51.50070 -0.12460 46.0\nwalk 0 {0} -20 0 8\n", state.range(0)));
    RunningApplication application({}, folder / "hall.scenario");
    if (!application.RunUntilLogged("LOAD START")) return state.SkipWithError("The models are not loaded.");
    const FrameTimes frameTimes = MeasureFramesUntilLogged(application, "LOAD FINISHED");
    if (application.Rig.LogCount("Unable to load") > 0) return state.SkipWithError("A model could not be loaded.");
    state.SetIterationTime(frameTimes.TotalMilliseconds / 1000);
    state.counters["longest_frame_ms"] = frameTimes.LongestMilliseconds;
  }
}
BENCHMARK(LoadModelInApplication)
    ->ArgName("east")
    ->Arg(255)  // I3S, one object for each part
    ->Arg(415)  // I3S, one object in total
    ->Arg(575)  // iModel
    ->Arg(735)  // GLB
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
