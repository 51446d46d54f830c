// A factory without a spare source: after a failure, the main source is tried again.
#pragma once

#include "IGnssProvider.h"

namespace plom {

class SpareGnssProviderFactory : public IGnssProviderFactory {
 public:
  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode, ExternalGnssProviderDetails, Component*) override {
    return nullptr;
  }
  bool HasProvider(GnssMode, ExternalGnssProviderDetails) const override { return false; }
};

}  // namespace plom
