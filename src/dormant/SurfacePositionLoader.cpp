/*
 * Waits in a routine for a detector to find the undulation at a coordinate, then moves the object
 * down by that many metres.
 */
#include "SurfacePositionLoader.h"

#include "Task.h"

namespace plom {

void SurfacePositionLoader::Init(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                 const GeoCoordinate& coordinate) {
  StartRoutine(LowerObjectByUndulation(std::move(geoidUndulationDetector), coordinate));
}

Routine SurfacePositionLoader::LowerObjectByUndulation(std::shared_ptr<IGeoidUndulationDetector> detector,
                                                       GeoCoordinate coordinate) {
  const auto undulationTask = AsTask(detector->DetectUndulation(coordinate));
  co_yield undulationTask.Run();
  // A negative undulation raises the object: with -32.5, a local height of 2 becomes 34.5.
  Object().SetLocalPosition(Object().LocalPosition() - UP * static_cast<float>(undulationTask.Result()));
}

}  // namespace plom
