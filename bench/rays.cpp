// Ray casts against a terrain of 200,000 triangles, against a long pipe, and among thousands of colliders.
#include <benchmark/benchmark.h>

#include "Rays.h"
#include "Renderer.h"
#include "TestRig.h"

namespace {

using namespace plom;

MeshPtr Terrain(int side) {
  MeshData data;
  for (int z = 0; z <= side; ++z)
    for (int x = 0; x <= side; ++x) data.Positions.emplace_back(x, std::sin(x * 0.1f) * std::cos(z * 0.1f), z);
  const auto row = static_cast<std::uint32_t>(side + 1);
  for (std::uint32_t z = 0; z + 1 < row; ++z)
    for (std::uint32_t x = 0; x + 1 < row; ++x) {
      const std::uint32_t index0 = z * row + x;
      for (const std::uint32_t index : {index0, index0 + row, index0 + row + 1, index0, index0 + row + 1, index0 + 1})
        data.Indices().push_back(index);
    }
  return std::make_shared<Mesh>(std::move(data));
}

void RayAgainstTerrain(benchmark::State& state) {
  TestRig rig;
  const auto object = SceneObject::Create("terrain");
  object->Add<MeshCollider>().SetMesh(Terrain(317));
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    const float angle = static_cast<float>(++iteration % 360);
    if (!CastRay({{150, 2, 150}, FromEuler({10, angle, 0}) * FORWARD}, 1000, ALL_LAYERS, hit))
      state.SkipWithError("A ray missed.");
  }
}
BENCHMARK(RayAgainstTerrain)->Unit(benchmark::kMicrosecond);

void BuildTerrainTree(benchmark::State& state) {
  TestRig rig;
  auto& collider = SceneObject::Create("terrain")->Add<MeshCollider>();
  const MeshPtr mesh = Terrain(317);
  collider.SetMesh(mesh);
  const MeshData data = mesh->Data();
  RayHit hit;
  for (auto _ : state) {
    state.PauseTiming();
    mesh->SetData(data);
    state.ResumeTiming();
    benchmark::DoNotOptimize(CastRay({{150, 2, 150}, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(BuildTerrainTree)->Unit(benchmark::kMillisecond);

// Measures the first ray cast against a pipe. With rounded bends, a pipe of 1,000 vertices has about 10,000 rings.
void FirstRayAgainstPipe(benchmark::State& state) {
  TestRig rig;
  constexpr std::uint32_t SIDES = 3;
  const auto rings = static_cast<std::uint32_t>(state.range(0));
  MeshData data;
  for (std::uint32_t ring = 0; ring < rings; ++ring)
    for (std::uint32_t side = 0; side < SIDES; ++side) {
      const float distance = static_cast<float>(ring) * 0.3f, angle = 2.1f * static_cast<float>(side);
      data.Positions.emplace_back(distance + std::sin(angle), std::cos(angle), 50 * std::sin(distance / 30));
      const std::uint32_t index0 = ring * SIDES + side, index1 = ring * SIDES + (side + 1) % SIDES;
      if (ring + 1 < rings)
        data.Indices().insert(data.Indices().end(),
                              {index0, index1, index0 + SIDES, index0 + SIDES, index1, index1 + SIDES});
    }
  auto& collider = SceneObject::Create("pipe")->Add<MeshCollider>();
  RayHit hit;
  for (auto _ : state) {
    state.PauseTiming();
    collider.SetMesh(std::make_shared<Mesh>(data));
    state.ResumeTiming();
    benchmark::DoNotOptimize(CastRay({{30, 10, 50 * std::sin(1.0f)}, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(FirstRayAgainstPipe)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

constexpr int COLLIDERS = 5000;

Vector3 PositionOf(int index) { return {index % 70 * 3, 0, index / 70 * 3}; }

template <class T>
void RayAmongColliders(benchmark::State& state) {
  TestRig rig;
  for (int i = 0; i < COLLIDERS; ++i) {
    const auto object = SceneObject::Create("collider");
    object->SetPosition(PositionOf(i));
    if constexpr (std::is_same_v<T, MeshCollider>) object->Add<MeshRenderer>().SetSharedMesh(CubeMesh());
    object->Add<T>();
  }
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    const float angle = static_cast<float>(++iteration % 360);
    benchmark::DoNotOptimize(CastRay({{105, 0.2f, 105}, FromEuler({0, angle, 0}) * FORWARD}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAmongColliders<BoxCollider>)->Unit(benchmark::kMicrosecond);
BENCHMARK(RayAmongColliders<MeshCollider>)->Unit(benchmark::kMicrosecond);

// Places objects one after the other. A ray cast finds the position of each one, which then gets a collider, too.
void PlaceObjectsByRays(benchmark::State& state) {
  const auto count = static_cast<int>(state.range(0));
  for (auto _ : state) {
    TestRig rig;
    RayHit hit;
    for (int i = 0; i < count; ++i) {
      benchmark::DoNotOptimize(CastRay({PositionOf(i) + UP * 9.0f, -UP}, 1000, ALL_LAYERS, hit));
      const auto object = SceneObject::Create("collider");
      object->Add<MeshRenderer>().SetSharedMesh(std::make_shared<Mesh>(CubeMesh()->Data()));
      object->Add<MeshCollider>();
      object->SetPosition(PositionOf(i));
    }
  }
  state.counters["each"] =
      benchmark::Counter(count, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(PlaceObjectsByRays)->Arg(5000)->Arg(50000)->Unit(benchmark::kMillisecond);

// Measures a ray cast after objects have moved. Arguments: 0 moves one object, 1 moves all objects with their parent,
// and 2 does the same with a movable root as the parent.
void RayAfterMoves(benchmark::State& state) {
  constexpr int OBJECTS = 50000;
  TestRig rig;
  const auto root = SceneObject::Create("root");
  if (state.range(0) == 2) root->SetAsMovableRoot();
  for (int i = 0; i < OBJECTS; ++i) {
    const auto object = SceneObject::Create("collider", root.Get());
    object->SetPosition(PositionOf(i));
    object->Add<MeshCollider>().SetMesh(CubeMesh());
  }
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    const Vector3 step(0, ++iteration % 2, 0);
    SceneObject& moved = state.range(0) ? *root : *root->Child(static_cast<std::size_t>(iteration * 77 % OBJECTS));
    moved.SetPosition(moved.Position() * Vector3(1, 0, 1) + step);
    benchmark::DoNotOptimize(CastRay({PositionOf(iteration % OBJECTS) + UP * 9.0f, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAfterMoves)->ArgName("all")->Arg(0)->Arg(1)->Arg(2)->Unit(benchmark::kMicrosecond);

}  // namespace
