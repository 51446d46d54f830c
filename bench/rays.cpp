// Ray casts against a terrain of 200,000 triangles, against a long pipe, and among thousands of colliders.
#include <benchmark/benchmark.h>

#include "Rays.h"
#include "Renderer.h"
#include "TestRig.h"

namespace {

using namespace plom;

// Each benchmark builds its colliders in a TestRig and measures calls of CastRay(). In some of
// them the scene stays unchanged, so only the search counts. In the others a mesh is replaced, or
// an object is placed or moved before the ray, and the time includes the work that this change
// causes. Positions and directions follow from counters, so each run has the same scene. The
// terrain has two triangles for each square: a side length of 317 gives 2 * 317 * 317 = 200,978.
MeshPtr CreateTerrainMesh(int sideLength) {
  MeshData meshData;
  for (int z = 0; z <= sideLength; ++z)
    for (int x = 0; x <= sideLength; ++x)
      meshData.Positions.emplace_back(x, std::sin(x * 0.1f) * std::cos(z * 0.1f), z);
  const auto verticesPerRow = static_cast<std::uint32_t>(sideLength + 1);
  for (std::uint32_t z = 0; z + 1 < verticesPerRow; ++z)
    for (std::uint32_t x = 0; x + 1 < verticesPerRow; ++x) {
      // The vertices are stored row by row, so the same corner in the next row is verticesPerRow
      // further on. With 318 vertices in a row, the square at x = 2, z = 1 starts at vertex 320.
      // Its triangles are 320, 638, 639 and 320, 639, 321.
      const std::uint32_t firstCornerIndex = z * verticesPerRow + x;
      for (const std::uint32_t vertexIndex :
           {firstCornerIndex, firstCornerIndex + verticesPerRow, firstCornerIndex + verticesPerRow + 1,
            firstCornerIndex, firstCornerIndex + verticesPerRow + 1, firstCornerIndex + 1})
        meshData.Indices().push_back(vertexIndex);
    }
  return std::make_shared<Mesh>(std::move(meshData));
}

void RayAgainstTerrain(benchmark::State& state) {
  TestRig rig;
  const auto object = SceneObject::Create("terrain");
  object->Add<MeshCollider>().SetMesh(CreateTerrainMesh(317));
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    const float headingDegrees = static_cast<float>(++iteration % 360);
    // The ray starts at height 2 and the terrain stays between -1 and 1. At 10 degrees downwards,
    // the ray reaches height -1 after about 17 m. This is well inside the terrain for each
    // heading, so a miss is an error.
    if (!CastRay({{150, 2, 150}, FromEuler({10, headingDegrees, 0}) * FORWARD}, 1000, ALL_LAYERS, hit))
      state.SkipWithError("A ray missed.");
  }
}
BENCHMARK(RayAgainstTerrain)->Unit(benchmark::kMicrosecond);

void BuildTerrainTree(benchmark::State& state) {
  TestRig rig;
  auto& collider = SceneObject::Create("terrain")->Add<MeshCollider>();
  const MeshPtr mesh = CreateTerrainMesh(317);
  collider.SetMesh(mesh);
  const MeshData meshData = mesh->Data();
  RayHit hit;
  for (auto _ : state) {
    state.PauseTiming();
    // Gives the mesh equal data again, outside the measured time. The benchmark relies on this to
    // make the next ray prepare the collider anew.
    mesh->SetData(meshData);
    state.ResumeTiming();
    benchmark::DoNotOptimize(CastRay({{150, 2, 150}, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(BuildTerrainTree)->Unit(benchmark::kMillisecond);

// Measures the first ray cast against a new pipe. The argument is the number of vertex rings in its mesh: about 10,000
// for a pipe of 1,000 vertices, because bends are rounded.
void FirstRayAgainstPipe(benchmark::State& state) {
  TestRig rig;
  constexpr std::uint32_t PIPE_SIDE_COUNT = 3;
  const auto ringCount = static_cast<std::uint32_t>(state.range(0));
  MeshData meshData;
  for (std::uint32_t ring = 0; ring < ringCount; ++ring)
    for (std::uint32_t side = 0; side < PIPE_SIDE_COUNT; ++side) {
      // The three corners of a ring are 2.1 radians apart, which is nearly a third of a turn.
      const float distanceAlongPipe = static_cast<float>(ring) * 0.3f,
                  angleAroundPipe = 2.1f * static_cast<float>(side);
      meshData.Positions.emplace_back(distanceAlongPipe + std::sin(angleAroundPipe), std::cos(angleAroundPipe),
                                      50 * std::sin(distanceAlongPipe / 30));
      const std::uint32_t vertexIndex = ring * PIPE_SIDE_COUNT + side,
                          nextVertexIndex = ring * PIPE_SIDE_COUNT + (side + 1) % PIPE_SIDE_COUNT;
      // The last ring has no next ring to connect to. The modulo above joins the last side to the
      // first: ring 1, side 2 has vertex 5 and next vertex 3, which gives the triangles 5, 3, 8
      // and 8, 3, 6.
      if (ring + 1 < ringCount)
        meshData.Indices().insert(meshData.Indices().end(),
                                  {vertexIndex, nextVertexIndex, vertexIndex + PIPE_SIDE_COUNT,
                                   vertexIndex + PIPE_SIDE_COUNT, nextVertexIndex, nextVertexIndex + PIPE_SIDE_COUNT});
    }
  auto& collider = SceneObject::Create("pipe")->Add<MeshCollider>();
  RayHit hit;
  for (auto _ : state) {
    state.PauseTiming();
    // A new mesh in each iteration, so that no ray can profit from the work of an earlier one. The
    // copy itself is not measured.
    collider.SetMesh(std::make_shared<Mesh>(meshData));
    state.ResumeTiming();
    // At x = 30 the centre of the pipe is at z = 50 * sin(30 / 30), so the ray goes down onto the
    // pipe at ring 100.
    benchmark::DoNotOptimize(CastRay({{30, 10, 50 * std::sin(1.0f)}, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(FirstRayAgainstPipe)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

constexpr int COLLIDER_COUNT = 5000;

// Rows of 70 positions, 3 units apart. Both divisions are integer divisions: index 75 is in column
// 5 of row 1, at (15, 0, 3).
Vector3 GridPosition(int index) { return {index % 70 * 3, 0, index / 70 * 3}; }

template <class T>
void RayAmongColliders(benchmark::State& state) {
  TestRig rig;
  for (int i = 0; i < COLLIDER_COUNT; ++i) {
    const auto object = SceneObject::Create("collider");
    object->SetPosition(GridPosition(i));
    // The mesh collider gets no mesh directly. The cube is set on a renderer of the same object
    // before the collider is added.
    if constexpr (std::is_same_v<T, MeshCollider>) object->Add<MeshRenderer>().SetSharedMesh(CubeMesh());
    object->Add<T>();
  }
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    // The rays start near the middle of the grid, at the position of collider 35 * 70 + 35 = 2485,
    // and turn by one degree each time.
    const float headingDegrees = static_cast<float>(++iteration % 360);
    benchmark::DoNotOptimize(
        CastRay({{105, 0.2f, 105}, FromEuler({0, headingDegrees, 0}) * FORWARD}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAmongColliders<BoxCollider>)->Unit(benchmark::kMicrosecond);
BENCHMARK(RayAmongColliders<MeshCollider>)->Unit(benchmark::kMicrosecond);

// Places objects with colliders one after the other. Before each object, a ray is cast at its future position.
void PlaceObjectsByRays(benchmark::State& state) {
  const auto objectCount = static_cast<int>(state.range(0));
  for (auto _ : state) {
    // The rig is created inside the loop, so each iteration starts with an empty scene.
    TestRig rig;
    RayHit hit;
    for (int i = 0; i < objectCount; ++i) {
      // Ray i is cast while i objects exist, so changes to the scene and searches alternate.
      benchmark::DoNotOptimize(CastRay({GridPosition(i) + UP * 9.0f, -UP}, 1000, ALL_LAYERS, hit));
      const auto object = SceneObject::Create("collider");
      object->Add<MeshRenderer>().SetSharedMesh(std::make_shared<Mesh>(CubeMesh()->Data()));
      object->Add<MeshCollider>();
      object->SetPosition(GridPosition(i));
    }
  }
  // Inverts the rate of objects, which gives the time for one object: 50 ms for 5,000 objects are
  // shown as 10 us.
  state.counters["each"] =
      benchmark::Counter(objectCount, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(PlaceObjectsByRays)->Arg(5000)->Arg(50000)->Unit(benchmark::kMillisecond);

// Measures a ray cast after a move. The argument 0 moves one object, 1 moves the parent of all objects, and 2 moves
// this parent after a call of SetAsMovableRoot().
void RayAfterMoves(benchmark::State& state) {
  constexpr int OBJECT_COUNT = 50000;
  TestRig rig;
  const auto parentObject = SceneObject::Create("root");
  if (state.range(0) == 2) parentObject->SetAsMovableRoot();
  for (int i = 0; i < OBJECT_COUNT; ++i) {
    const auto object = SceneObject::Create("collider", parentObject.Get());
    object->SetPosition(GridPosition(i));
    object->Add<MeshCollider>().SetMesh(CubeMesh());
  }
  RayHit hit;
  int iteration = 0;
  for (auto _ : state) {
    const Vector3 newHeightVector(0, ++iteration % 2, 0);
    SceneObject& movedObject =
        state.range(0) ? *parentObject : *parentObject->Child(static_cast<std::size_t>(iteration * 77 % OBJECT_COUNT));
    // Keeps x and z and replaces the height, which is 1 in odd iterations and 0 in even ones. So
    // the objects do not drift away from the rays, however many iterations there are. As 77 and
    // 50,000 have no common factor, each child has its turn before one is moved again.
    movedObject.SetPosition(movedObject.Position() * Vector3(1, 0, 1) + newHeightVector);
    benchmark::DoNotOptimize(CastRay({GridPosition(iteration % OBJECT_COUNT) + UP * 9.0f, -UP}, 1000, ALL_LAYERS, hit));
  }
}
BENCHMARK(RayAfterMoves)->ArgName("all")->Arg(0)->Arg(1)->Arg(2)->Unit(benchmark::kMicrosecond);

}  // namespace
