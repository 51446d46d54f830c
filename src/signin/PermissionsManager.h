// Requests the phone's permissions from the user. PermissionsManager has no state: create an object wherever you need
// one.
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

  bool IsImportantPermissionsGranted() const;  // camera and location: the application needs both
  bool IsPermissionGranted(const std::string& permission) const;

  // Does not wait for the user's answer. The callback gets the answer, at once if the permission is already granted.
  Routine RequestPermission(const std::string& permission, Callback callback) const;
  // Requests one permission after the other, and waits for each answer. Check afterwards which are granted.
  Routine RequestPermissions(const std::vector<std::string>& permissions) const;
};

}  // namespace plom
