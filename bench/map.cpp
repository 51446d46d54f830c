// How long a frame takes, without drawing, while the user moves, rotates and zooms a map with many placemarks.
#include <benchmark/benchmark.h>

#include "CanvasMesh.h"
#include "MapMarkers.h"
#include "MapPlacemarks.h"
#include "OffscreenContext.h"
#include "TestRig.h"
#include "Widgets.h"

namespace {

using namespace plom;

constexpr float PLACEMARK_AREA_SIZE = 1000;  // side of the area with placemarks, in map units

struct MapObjects {
  SceneObject &ScaledObject, &RotatedObject, &MovedObject;
};

MapObjects AddMap() {
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  SceneObject& scaledObject = AddRectangle(*canvas, "Scaling");
  SceneObject& rotatedObject = *SceneObject::Create("Turning", &scaledObject);
  return {scaledObject, rotatedObject, *SceneObject::Create("Moving", &rotatedObject)};
}

// Adds placemarks to the map. Of each three, two are points with one of ten symbols, and one is a line of 4 vertices.
void AddPlacemarks(const MapObjects& mapObjects, int placemarkCount) {
  std::vector<TexturePtr> symbols;
  for (int i = 0; i < 10; ++i) symbols.push_back(std::make_shared<Texture>(Image(32, 32, WHITE)));
  const auto material = std::make_shared<Material>("UI/Default");
  for (int i = 0; i < placemarkCount; ++i) {
    const Vector2 position(std::fmod(static_cast<float>(i) * 137.5f, PLACEMARK_AREA_SIZE) - PLACEMARK_AREA_SIZE / 2,
                           std::fmod(static_cast<float>(i) * 61.8f, PLACEMARK_AREA_SIZE) - PLACEMARK_AREA_SIZE / 2);
    if (i % 3 == 0)
      CanvasMesh::CreateAllInOneLineMesh(
          mapObjects.MovedObject,
          {{position, position + Vector2(20, 5), position + Vector2(40, -5), position + Vector2(60, 0)}}, material,
          mapObjects.ScaledObject);
    else
      AddPointMarker(mapObjects.MovedObject, symbols[static_cast<std::size_t>(i % 10)], WHITE, position,
                     mapObjects.ScaledObject);
  }
}

// Returns the processor time of this thread, which does not depend on other programs.
double ReadCpuMilliseconds() {
  timespec cpuTime{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &cpuTime);
  return static_cast<double>(cpuTime.tv_sec) * 1e3 + static_cast<double>(cpuTime.tv_nsec) / 1e6;
}

void MoveRotateAndZoom(benchmark::State& state) {
  TestRig rig;
  const OffscreenContext offscreenContext(540, 1140);
  const MapObjects mapObjects = AddMap();
  AddPlacemarks(mapObjects, static_cast<int>(state.range(0)));
  rig.RunFrames(30);
  int frameCount = 0;
  double longestFrameMilliseconds = 0;
  for (auto _ : state) {
    const double cpuMillisecondsAtStart = ReadCpuMilliseconds();
    const auto frameNumber = static_cast<float>(++frameCount);
    mapObjects.MovedObject.SetLocalPosition({frameNumber, -frameNumber, 0});
    mapObjects.RotatedObject.SetLocalEuler({0, 0, frameNumber});
    mapObjects.ScaledObject.SetLocalScale(Vector3(1 + std::fmod(frameNumber, 100.0f) / 100));
    rig.RunFrames(1);
    benchmark::DoNotOptimize(PaintCanvases());
    longestFrameMilliseconds = std::max(longestFrameMilliseconds, ReadCpuMilliseconds() - cpuMillisecondsAtStart);
  }
  state.counters["longest frame, ms of CPU"] = longestFrameMilliseconds;
}
BENCHMARK(MoveRotateAndZoom)->Arg(1000)->Arg(5000)->Unit(benchmark::kMillisecond);

}  // namespace
