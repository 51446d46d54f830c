#include "GnssDeviceAccuracyDetector.h"

#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {

GnssDeviceAccuracyDetector::GnssDeviceAccuracyDetector(std::shared_ptr<CompaniesApiClient> apiClient, Component* host)
    : _apiClient(std::move(apiClient)), _host(host) {
  ThrowIfEmpty(_apiClient, "apiClient");
  ThrowIfEmpty(host, "host");
}

std::optional<double> GnssDeviceAccuracyDetector::GetAccuracy(const std::string& name) {
  if (name.empty()) throw std::invalid_argument("name shouldn't be empty.");
  if (const auto cached = _accuracy->find(name); cached != _accuracy->end()) return cached->second;
  auto request = AsTask(_apiClient->GetGnssDeviceAccuracy(name));
  request.ContinueWith([name, accuracies = _accuracy](const Task<double>& response) {
    if (!response.IsFaulted() && !response.IsCanceled()) accuracies->insert_or_assign(name, response.Result());
  });
  RunCoroutine(request, *_host);
  return {};
}

}  // namespace plom
