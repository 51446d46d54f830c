// Rays against a terrain of 200,000 triangles, and against a scene of 5,000 colliders.
#include <benchmark/benchmark.h>

#include "Rays.h"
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
      const std::uint32_t a = z * row + x;
      for (const std::uint32_t index : {a, a + row, a + row + 1, a, a + row + 1, a + 1}) data.Indices().push_back(index);
    }
  return std::make_shared<Mesh>(std::move(data));
}

void RayAgainstTerrain(benchmark::State& state) {
  TestRig rig;
  const auto object = SceneObject::Create("terrain");
  object->Add<MeshCollider>().SetMesh(Terrain(317));
  RayHit hit;
  int turn = 0;
  for (auto _ : state) {
    const float angle = static_cast<float>(++turn % 360);
    benchmark::DoNotOptimize(CastRay({{150, 2, 150}, FromEuler({10, angle, 0}) * FORWARD}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAgainstTerrain)->Unit(benchmark::kMicrosecond);

void RayAmongColliders(benchmark::State& state) {
  TestRig rig;
  for (int i = 0; i < 5000; ++i) {
    const auto object = SceneObject::Create("box");
    object->SetPosition({i % 70 * 3, 0, i / 70 * 3});
    object->Add<BoxCollider>();
  }
  RayHit hit;
  int turn = 0;
  for (auto _ : state) {
    const float angle = static_cast<float>(++turn % 360);
    benchmark::DoNotOptimize(CastRay({{105, 0.2f, 105}, FromEuler({0, angle, 0}) * FORWARD}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAmongColliders)->Unit(benchmark::kMicrosecond);

}  // namespace
