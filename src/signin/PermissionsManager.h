// Asks the user for what the application may do on the phone. It keeps nothing: make one where it is needed.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Routine.h"

namespace plom {

namespace MobilePermissions {
inline constexpr const char* CAMERA = "CAMERA";
inline constexpr const char* LOCATION = "ACCESS_FINE_LOCATION";
inline constexpr const char* VOICE_RECORD = "RECORD_AUDIO";
inline constexpr const char* EXTERNAL_STORAGE_WRITE = "WRITE_EXTERNAL_STORAGE";
inline constexpr const char* EXTERNAL_STORAGE_READ = "READ_EXTERNAL_STORAGE";
}  // namespace MobilePermissions

class PermissionsManager {
 public:
  using Callback = std::function<void(const std::string& permission, bool isGranted)>;

  bool IsImportantPermissionsGranted() const;  // camera and location: without them nothing works
  bool IsPermissionGranted(const std::string& permission) const;

  // Does not wait for the answer, which comes through the callback: at once when it is granted already.
  Routine RequestPermission(const std::string& permission, Callback callback) const;
  // One question after the other, each until it is answered. Ask afterwards what was granted.
  Routine RequestPermissions(const std::vector<std::string>& permissions) const;
};

}  // namespace plom
