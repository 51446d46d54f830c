// Returns the accuracy of a receiver by its name.
#pragma once

#include <optional>
#include <string>

namespace plom {

class IGnssDeviceAccuracyDetector {
 public:
  virtual ~IGnssDeviceAccuracyDetector() = default;
  virtual std::optional<double> GetAccuracy(const std::string& name) = 0;  // metres; empty if unknown
};

}  // namespace plom
