// Asks the backend how exact a model of receiver is, and remembers the answer.
#pragma once

#include <map>

#include "CompaniesApiClient.h"
#include "Component.h"
#include "IGnssDeviceAccuracyDetector.h"

namespace plom {

class GnssDeviceAccuracyDetector : public IGnssDeviceAccuracyDetector {
 public:
  GnssDeviceAccuracyDetector(std::shared_ptr<CompaniesApiClient> apiClient, Component* host);

  // None until the backend has answered. An empty name is an std::invalid_argument.
  std::optional<double> GetAccuracy(const std::string& name) override;

 private:
  using Accuracies = std::map<std::string, std::optional<double>>;

  const std::shared_ptr<CompaniesApiClient> _apiClient;
  const Ref<Component> _host;
  const std::shared_ptr<Accuracies> _accuracy = std::make_shared<Accuracies>();  // by model
};

}  // namespace plom
