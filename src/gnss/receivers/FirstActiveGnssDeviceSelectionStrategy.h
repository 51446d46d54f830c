// Takes the first device, in the order in which the provider reports them.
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
