// Accepts videos and 3D scans.
#include "DemoService.h"

namespace plom {
namespace {

class RealityCapturesService : public DemoService {
 public:
  explicit RealityCapturesService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    // The handler is inherited, so this class keeps nothing of an upload itself. The server's
    // request log still describes each one, as LogRequest runs for any route outside /demo/.
    AddRoute("POST", "/api/companies/{}/reality-captures/{}", Identity, &RealityCapturesService::AcceptAnything);
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeRealityCapturesService(DemoOrganisation& organisation) {
  return std::make_unique<RealityCapturesService>(organisation);
}

}  // namespace plom
