#include "CheckTracking.h"

#include "ArSession.h"
#include "NotifyUser.h"
#include "Phone.h"
#include "Scene.h"
#include "TrackingWatch.h"

namespace plom {

bool IsTrackingUsable() {
  const auto& trackingWatch = SingletonOf<TrackingWatch>();
  return !trackingWatch.IsTrackingPending() && !trackingWatch.WaitsForGnssFix;
}

bool CheckTracking() {
  if (IsTrackingUsable()) return true;
  const bool isTooDark = CurrentPhone().Ar->NotTrackingReason() == ArNotTrackingReason::InsufficientLight;
  NotifyUser(NotificationType::Warning,
             isTooDark ? "SystemMessages/does_not_count_in_the_dark" : "SystemMessages/does_not_count_while_lost");
  return false;
}

bool CheckTrackingSince(double startMonotonicSeconds) {
  if (!CheckTracking()) return false;
  const bool wasTrackedThroughout = SingletonOf<TrackingWatch>().TrackedSince() <= startMonotonicSeconds;
  if (!wasTrackedThroughout) NotifyUser(NotificationType::Warning, "SystemMessages/does_not_count_as_lost_meanwhile");
  return wasTrackedThroughout;
}

}  // namespace plom
