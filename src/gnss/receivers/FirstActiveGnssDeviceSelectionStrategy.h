// Selects the first device that the provider reports.
#pragma once

#include "IGnssProvider.h"

namespace plom {

class FirstActiveGnssDeviceSelectionStrategy : public IGnssDeviceSelectionStrategy {
 public:
  GnssDeviceInfo SelectGnssDevice(const std::vector<GnssDeviceInfo>& devices) const override {
    if (devices.empty()) throw std::runtime_error("Devices list is empty.");
    return devices.front();
  }
};

}  // namespace plom
