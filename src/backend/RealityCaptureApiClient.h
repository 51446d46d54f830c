// Registers uploaded videos and 3D scans with the backend.
#pragma once

#include "RealityCaptures.h"
#include "RestClient.h"

namespace plom {

class RealityCaptureApiClient {
 public:
  RealityCaptureApiClient(std::string apiDomain, SessionPtr executionContext);

  // Returns the response whatever its status is, so check the status.
  Async<HttpResponsePtr> CreateRealityCaptureVideoAsync(std::string companySlug, std::string teamSlug,
                                                        RealityCaptureVideoCreateViewModel video,
                                                        std::stop_token stop) const;
  Async<HttpResponsePtr> CreateRealityCaptureModelAsync(std::string companySlug, std::string teamSlug,
                                                        RealityCaptureModelCreateViewModel model,
                                                        std::stop_token stop) const;
  Routine CreateRealityCapture(const std::string& companySlug, const std::string& teamSlug,
                               const RealityCaptureVideoCreateViewModel& video) const;

 private:
  RestClient _client;
};

}  // namespace plom
