/*
 * Answers from a cache of accuracies by model name; on a miss, starts a request that fills the
 * cache and returns at once, so the caller has to ask again later.
 */
#include "GnssDeviceAccuracyDetector.h"

#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {

GnssDeviceAccuracyDetector::GnssDeviceAccuracyDetector(std::shared_ptr<CompaniesApiClient> apiClient, Component* host)
    : _apiClient(std::move(apiClient)), _host(host) {
  ThrowIfEmpty(_apiClient, "apiClient");
  ThrowIfEmpty(host, "host");
}

std::optional<double> GnssDeviceAccuracyDetector::GetAccuracy(const std::string& modelName) {
  if (modelName.empty()) throw std::invalid_argument("name shouldn't be empty.");
  if (const auto cachedAccuracy = _accuracy->find(modelName); cachedAccuracy != _accuracy->end())
    return cachedAccuracy->second;
  auto accuracyTask = AsTask(_apiClient->GetGnssDeviceAccuracy(modelName));
  // Holds its own pointer to the map, so it can write even after the detector is gone. A failed or
  // canceled request stores nothing, which lets a later call try again.
  accuracyTask.ContinueWith([modelName, accuracies = _accuracy](const Task<double>& response) {
    if (!response.IsFaulted() && !response.IsCanceled()) accuracies->insert_or_assign(modelName, response.Result());
  });
  RunCoroutine(accuracyTask, *_host);
  return {};
}

}  // namespace plom
