// Stands in for a second source of positions: it has none, so a failing main source is simply tried again.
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
