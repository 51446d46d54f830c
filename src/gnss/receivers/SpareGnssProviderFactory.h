// Has no spare source, so that the main source is tried again after a failure.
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
