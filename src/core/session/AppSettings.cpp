/*
 * Loads the settings from the JSON file that belongs to an environment and keeps one shared,
 * modifiable copy for the program. The address of the backend can be replaced in that copy, and
 * the related addresses follow.
 */
#include "AppSettings.h"

#include <memory>

#include "Files.h"
#include "Graphics.h"
#include "Json.h"

namespace plom {
namespace {

std::string_view ConfigPath(Environment environment) {
  switch (environment) {
    case Environment::Editor: return "Configuration/editor.config";
    case Environment::Debug: return "Configuration/debug.config";
    case Environment::Production: return "Configuration/production.config";
    case Environment::Test: return "Configuration/testing.config";
    case Environment::Stage: return "Configuration/staging.config";
    default: return "Configuration/active.config";
  }
}

}  // namespace

AppSettings AppSettings::CreateInstance(Environment environment) {
  const auto configFile = ResourceFolder() / ConfigPath(environment);
  try {
    const JsonDocument document(ReadFile(configFile));
    // The check is inside the try block so that its error also gets the path of the file.
    // Exceptions other than JsonError pass through unchanged.
    if (document.Root().Kind() != JsonKind::Object) throw JsonError("expected an object.");
    return document.Root().As<AppSettings>();
  } catch (const JsonError& error) {
    throw std::runtime_error("The configuration " + configFile.string() + " cannot be read: " + error.what());
  }
}

AppSettings& AppSettings::Instance() {
  static AppSettings settings = CreateInstance(Environment::ActiveForPlatform);
  return settings;
}

void AppSettings::ReplaceBackendServer(std::string_view address) {
  if (!address.starts_with("http://") && !address.starts_with("https://"))
    throw std::invalid_argument("The server's address must start with http:// or https://.");
  while (address.ends_with('/')) address.remove_suffix(1);
  // A copy is needed because the loop overwrites BackendServerUrl first and still compares the
  // other addresses with the old value.
  const std::string oldAddress = BackendServerUrl;
  // The "/" in the comparison keeps similar names apart: with the old address "host", "host/geo"
  // is changed but "host2/geo" is not.
  for (std::string* url : {&BackendServerUrl, &IdentityServerUrl, &RemoteLogServerUrl, &ElevationServerUrl,
                           &PlacesServerUrl, &GeolocationServerUrl, &CoverageTilesServerUrl})
    if (*url == oldAddress || url->starts_with(oldAddress + "/")) url->replace(0, oldAddress.size(), address);
}

}  // namespace plom
