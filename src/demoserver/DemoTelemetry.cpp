// Accepts notes, telemetry and logs, and returns the accuracy of receivers.
#include "DemoService.h"

namespace plom {
namespace {

// Answers notes, telemetry and logs through one shared handler, and accuracy queries with a
// constant. The routes differ in the access they demand: an identity for notes, a session for
// telemetry and accuracy, and nothing for logs.
class TelemetryService : public DemoService {
 public:
  explicit TelemetryService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("POST", "/api/reports", Identity, &TelemetryService::AcceptAnything);
    AddRoute("GET", "/api/gnssdevices/getaccuracy", Session, &TelemetryService::GetReceiverAccuracy);
    AddRoute("POST", "/api/telemetry", Session, &TelemetryService::AcceptAnything);
    AddRoute("POST", "/noformat/logs/{}", Everyone, &TelemetryService::AcceptAnything);
  }

 private:
  // The call is ignored, so every receiver gets the same figure.
  ServiceResponse GetReceiverAccuracy(const ApiCall&) { return {200, "0.02"}; }
};

}  // namespace

std::unique_ptr<DemoService> MakeTelemetryService(DemoOrganisation& organisation) {
  return std::make_unique<TelemetryService>(organisation);
}

}  // namespace plom
