#include "GlobalInitializer.h"

#include "ApplicationOptionsFileStore.h"
#include "ApplicationOptionsManager.h"
#include "Http.h"
#include "Localisation.h"
#include "LogManager.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

// Returns the language of the stored options. ApplicationOptionsManager loads them only after a company is selected.
// Without stored options, returns the phone's language.
std::string StartLanguage() {
  const ISystem& system = *CurrentPhone().System;
  try {
    ApplicationOptionsFileStore store(system.DataFolder(), ApplicationOptionsFileStore::FILE_NAME);
    if (const auto options = store.Load()) return std::string(LanguageCode(options->Language));
  } catch (...) {
    LogManager::GetLogger<GlobalInitializer>()->LogException(std::current_exception());
  }
  return ToLowerInvariant(system.Language()).substr(0, 2);
}

}  // namespace

void GlobalInitializer::OnCreated() {
  static const bool isInstalled = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
  (void)isInstalled;
  const std::string language = StartLanguage();
  const std::vector<std::string> supported = Languages();
  if (std::ranges::count(supported, language) > 0) SetLanguage(language);
}

void GlobalInitializer::OnFirstFrame() {
  constexpr int CONNECTIONS_PER_SERVER = 255;
  SetHttpConnectionsPerServer(CONNECTIONS_PER_SERVER);
  CurrentPhone().System->KeepScreenOn(true);
}

}  // namespace plom
