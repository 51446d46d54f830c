#include "CheckTracking.h"

#include "ArSession.h"
#include "NotifyUser.h"
#include "Phone.h"
#include "Scene.h"
#include "TrackingWatch.h"

namespace plom {

bool IsTrackingUsable() {
  const auto& tracking = SingletonOf<TrackingWatch>();
  return !tracking.IsWorthWaitingFor() && !tracking.IsReceiverAwaited;
}

bool CheckTracking() {
  if (IsTrackingUsable()) return true;
  const bool isDark = CurrentPhone().Ar->NotTrackingReason() == ArNotTrackingReason::InsufficientLight;
  NotifyUser(NotificationType::Warning,
             isDark ? "SystemMessages/does_not_count_in_the_dark" : "SystemMessages/does_not_count_while_lost");
  return false;
}

bool CheckTrackingSince(double startMonotonicSeconds) {
  if (!CheckTracking()) return false;
  const bool wasTracked = SingletonOf<TrackingWatch>().TrackedSince() <= startMonotonicSeconds;
  if (!wasTracked) NotifyUser(NotificationType::Warning, "SystemMessages/does_not_count_as_lost_meanwhile");
  return wasTracked;
}

}  // namespace plom
