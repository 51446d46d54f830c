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

// Returns the language of the stored options, or the phone's language if there are none. Reads the file itself, because
// ApplicationOptionsManager loads the options only after a company is selected.
std::string FindInitialLanguage() {
  const ISystem& phoneSystem = *CurrentPhone().System;
  try {
    ApplicationOptionsFileStore optionsStore(phoneSystem.DataFolder(), ApplicationOptionsFileStore::FILE_NAME);
    if (const auto options = optionsStore.Load()) return std::string(LanguageCode(options->Language));
  } catch (...) {
    LogManager::GetLogger<GlobalInitializer>()->LogException(std::current_exception());
  }
  return ToLowerInvariant(phoneSystem.Language()).substr(0, 2);
}

}  // namespace

void GlobalInitializer::OnCreated() {
  static const bool isLogFactorySet = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
  (void)isLogFactorySet;
  const std::string language = FindInitialLanguage();
  const std::vector<std::string> supportedLanguages = Languages();
  if (std::ranges::count(supportedLanguages, language) > 0) SetLanguage(language);
}

void GlobalInitializer::OnFirstFrame() {
  constexpr int MAX_CONNECTIONS_PER_SERVER = 255;
  SetHttpConnectionsPerServer(MAX_CONNECTIONS_PER_SERVER);
  CurrentPhone().System->KeepScreenOn(true);
}

}  // namespace plom
