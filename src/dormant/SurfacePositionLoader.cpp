#include "SurfacePositionLoader.h"

#include "Task.h"

namespace plom {

void SurfacePositionLoader::Init(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                 const GeoCoordinate& coordinate) {
  StartRoutine(Lower(std::move(geoidUndulationDetector), coordinate));
}

Routine SurfacePositionLoader::Lower(std::shared_ptr<IGeoidUndulationDetector> detector, GeoCoordinate coordinate) {
  const auto asking = AsTask(detector->DetectUndulation(coordinate));
  co_yield asking.Run();
  Object().SetLocalPosition(Object().LocalPosition() - UP * static_cast<float>(asking.Result()));
}

}  // namespace plom
