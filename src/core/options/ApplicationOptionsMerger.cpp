#include "ApplicationOptionsMerger.h"

namespace plom {
namespace {

using Providers = JsonMap<std::optional<Guid>>;

Providers MergeProviders(Providers merged, const Providers& local) {
  for (auto& [company, provider] : merged)
    if (const auto* localProvider = FindIn(local, company)) provider = *localProvider;
  return merged;
}

}  // namespace

ApplicationOptionsDto ApplicationOptionsMerger::Merge(const ApplicationOptionsDto& defaultOptions,
                                                      const ApplicationOptionsDto& localOptions) {
  ApplicationOptionsDto merged = localOptions;
  merged.IsFixedHeightEnabled = defaultOptions.IsFixedHeightEnabled;
  merged.IsLocalAuthenticationEnabled = defaultOptions.IsLocalAuthenticationEnabled;
  merged.SurfaceOffset = defaultOptions.SurfaceOffset;
  merged.IsAutoVerticalDriftAdjustmentEnabled = true;
  if (!merged.AntennaPositionOffset) merged.AntennaPositionOffset = defaultOptions.AntennaPositionOffset;
  if (!merged.ElevationPole) merged.ElevationPole = defaultOptions.ElevationPole;
  merged.CustomMapProviders = MergeProviders(defaultOptions.CustomMapProviders, localOptions.CustomMapProviders);
  merged.CustomElevationProviders =
      MergeProviders(defaultOptions.CustomElevationProviders, localOptions.CustomElevationProviders);
  return merged;
}

}  // namespace plom
