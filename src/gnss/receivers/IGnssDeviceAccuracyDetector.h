// How exact a model of receiver is.
#pragma once

#include <optional>
#include <string>

namespace plom {

class IGnssDeviceAccuracyDetector {
 public:
  virtual ~IGnssDeviceAccuracyDetector() = default;
  virtual std::optional<double> GetAccuracy(const std::string& name) = 0;  // metres; none when not known (yet)
};

}  // namespace plom
