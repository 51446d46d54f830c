// Requests the accuracy of a receiver model from the backend, and caches it.
#pragma once

#include <map>

#include "CompaniesApiClient.h"
#include "Component.h"
#include "IGnssDeviceAccuracyDetector.h"

namespace plom {

class GnssDeviceAccuracyDetector : public IGnssDeviceAccuracyDetector {
 public:
  GnssDeviceAccuracyDetector(std::shared_ptr<CompaniesApiClient> apiClient, Component* host);

  // Returns nullopt until the backend has returned the accuracy. Throws std::invalid_argument if the name is empty.
  std::optional<double> GetAccuracy(const std::string& modelName) override;

 private:
  using AccuraciesByModel = std::map<std::string, std::optional<double>>;

  const std::shared_ptr<CompaniesApiClient> _apiClient;
  const Ref<Component> _host;
  const std::shared_ptr<AccuraciesByModel> _accuracy = std::make_shared<AccuraciesByModel>();  // by receiver model
};

}  // namespace plom
