// Addresses, keys and switches of this installation. They are read once, from resources/Configuration/active.config.
#pragma once

#include <string>
#include <string_view>

#include "Describe.h"

namespace plom {

enum class Environment { Editor, Debug, Production, Test, Stage, ActiveForPlatform };
PLOM_DESCRIBE_ENUM(Environment, Editor, Debug, Production, Test, Stage, ActiveForPlatform)

// Addresses have no "/" at the end.
struct AppSettings {
  std::string BackendServerUrl;
  std::string IdentityServerUrl;
  std::string GoogleApiKey;           // place search and street imagery
  std::string BingApiKey;             // elevation
  float AudioRecordingMaxLength = 0;  // seconds
  float VideoRecordingMaxLength = 0;  // seconds
  std::string LogentriesToken;        // must not be empty
  bool FileLogEnabled = false;
  bool IsDebugLayerEnabled = false;
  bool UseTestSingInButton = false;
  std::string ConferenceServerAddress;
  int ConferenceServerPort = 0;
  std::string GnssBridgeServerAddress;
  int GnssBridgeServerPort = 0;

  std::string RemoteLogServerUrl;
  std::string ElevationServerUrl;
  std::string PlacesServerUrl;  // place search and street imagery
  std::string GeolocationServerUrl;
  std::string GeolocationApiKey;
  std::string CoverageTilesServerUrl;
  std::string NetworkTimeHost;
  int NetworkTimePort = 0;
  std::string DeviceSignInToken;  // sent in place of a one-time token when a device signs in by its id
  std::string HelpUrl;            // opened by the menu's "Help"

  // The first call reads the file. Throws if the file is missing or invalid. The next call then reads the file again.
  static AppSettings& Instance();
  static AppSettings CreateInstance(Environment environment);

  // Replaces the address of the backend server, also in the addresses of the other services that this server hosts.
  // Call this method before the services are used.
  void ReplaceBackendServer(std::string_view address);
};
PLOM_DESCRIBE(AppSettings, BackendServerUrl, IdentityServerUrl, GoogleApiKey, BingApiKey, AudioRecordingMaxLength,
              VideoRecordingMaxLength, LogentriesToken, FileLogEnabled, IsDebugLayerEnabled, UseTestSingInButton,
              ConferenceServerAddress, ConferenceServerPort, GnssBridgeServerAddress, GnssBridgeServerPort,
              RemoteLogServerUrl, ElevationServerUrl, PlacesServerUrl, GeolocationServerUrl, GeolocationApiKey,
              CoverageTilesServerUrl, NetworkTimeHost, NetworkTimePort, DeviceSignInToken, HelpUrl)

}  // namespace plom
