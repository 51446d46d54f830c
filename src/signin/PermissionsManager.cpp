#include "PermissionsManager.h"

#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

Routine RequestOnePermission(std::string permission, PermissionsManager::Callback callback) {
  if (CurrentPhone().Permissions->IsGranted(permission)) {
    callback(permission, true);
    co_return;
  }
  CurrentPhone().Permissions->Request(permission, [=](bool isGranted) { callback(permission, isGranted); });
  co_yield NextFrame{};
}

Routine RequestEachPermission(std::vector<std::string> permissions) {
  for (const std::string& permission : permissions) {
    if (CurrentPhone().Permissions->IsGranted(permission)) continue;
    const auto isRequestAnswered = std::make_shared<bool>(false);
    CurrentPhone().Permissions->Request(permission, [isRequestAnswered](bool) { *isRequestAnswered = true; });
    const Until answerReceived{[isRequestAnswered] { return *isRequestAnswered; }};
    co_yield answerReceived;
  }
}

}  // namespace

bool PermissionsManager::IsImportantPermissionsGranted() const {
  return IsPermissionGranted(MobilePermissions::CAMERA) && IsPermissionGranted(MobilePermissions::LOCATION);
}

bool PermissionsManager::IsPermissionGranted(const std::string& permission) const {
  return CurrentPhone().Permissions->IsGranted(permission);
}

Routine PermissionsManager::RequestPermission(const std::string& permission, Callback callback) const {
  return RequestOnePermission(permission, std::move(callback));
}

Routine PermissionsManager::RequestPermissions(const std::vector<std::string>& permissions) const {
  return RequestEachPermission(permissions);
}

}  // namespace plom
