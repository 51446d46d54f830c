// What the application reports about itself and its receivers.
#include "DemoService.h"

namespace plom {
namespace {

class TelemetryService : public DemoService {
 public:
  explicit TelemetryService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("POST", "/api/reports", Identity, &TelemetryService::Accept);
    Add("GET", "/api/gnssdevices/getaccuracy", Session, &TelemetryService::GetReceiverAccuracy);
    Add("POST", "/api/telemetry", Session, &TelemetryService::Accept);
    Add("POST", "/noformat/logs/{}", Everyone, &TelemetryService::Accept);
  }

 private:
  Answer GetReceiverAccuracy(const Call&) { return {200, "0.02"}; }
};

}  // namespace

std::unique_ptr<DemoService> MakeTelemetryService(DemoOrganisation& organisation) {
  return std::make_unique<TelemetryService>(organisation);
}

}  // namespace plom
