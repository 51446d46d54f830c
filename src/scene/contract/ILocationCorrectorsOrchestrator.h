// Whoever keeps the scene aligned with the world, as far as others listen to it. Main thread.
#pragma once

#include <functional>

namespace plom {

struct GnssData;

class ILocationCorrectorsOrchestrator {
 public:
  virtual ~ILocationCorrectorsOrchestrator() = default;
  virtual void OnPositionCorrected(std::function<void()> handler) = 0;
  virtual void OnDirectionCorrected(std::function<void(double azimuthDegrees, const GnssData& fix)> handler) = 0;
  virtual void OnArHeightCorrected(std::function<void(float userHeightMetres)> handler) = 0;
  virtual void OnGnssHeightCorrected(std::function<void()> handler) = 0;
};

}  // namespace plom
