#include "GlobalInitializer.h"

#include "Http.h"
#include "LogManager.h"
#include "Phone.h"
#include "System.h"

namespace plom {

void GlobalInitializer::OnCreated() {
  static const bool isInstalled = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
  (void)isInstalled;
}

void GlobalInitializer::OnFirstFrame() {
  constexpr int CONNECTIONS_PER_SERVER = 255;
  SetHttpConnectionsPerServer(CONNECTIONS_PER_SERVER);
  CurrentPhone().System->KeepScreenOn(true);
}

}  // namespace plom
