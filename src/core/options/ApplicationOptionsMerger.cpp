#include "ApplicationOptionsMerger.h"

namespace plom {
namespace {

using Providers = JsonMap<std::optional<Guid>>;

Providers MergeProviders(Providers mergedProviders, const Providers& localProviders) {
  for (auto& [companyKey, provider] : mergedProviders)
    if (const auto* localProvider = FindByKey(localProviders, companyKey)) provider = *localProvider;
  return mergedProviders;
}

}  // namespace

ApplicationOptionsDto ApplicationOptionsMerger::Merge(const ApplicationOptionsDto& defaultOptions,
                                                      const ApplicationOptionsDto& localOptions) {
  ApplicationOptionsDto mergedOptions = localOptions;
  mergedOptions.IsFixedHeightEnabled = defaultOptions.IsFixedHeightEnabled;
  mergedOptions.IsLocalAuthenticationEnabled = defaultOptions.IsLocalAuthenticationEnabled;
  mergedOptions.SurfaceOffset = defaultOptions.SurfaceOffset;
  mergedOptions.IsAutoVerticalDriftAdjustmentEnabled = true;
  if (!mergedOptions.AntennaPositionOffset) mergedOptions.AntennaPositionOffset = defaultOptions.AntennaPositionOffset;
  if (!mergedOptions.ElevationPole) mergedOptions.ElevationPole = defaultOptions.ElevationPole;
  mergedOptions.CustomMapProviders = MergeProviders(defaultOptions.CustomMapProviders, localOptions.CustomMapProviders);
  mergedOptions.CustomElevationProviders =
      MergeProviders(defaultOptions.CustomElevationProviders, localOptions.CustomElevationProviders);
  return mergedOptions;
}

}  // namespace plom
