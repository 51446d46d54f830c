#include "UsersWord.h"

#include "Scene.h"
#include "TellUser.h"
#include "TrackingWatch.h"

namespace plom {

bool CanTakeUsersWord() { return !SingletonOf<TrackingWatch>().IsWorthWaitingFor(); }

bool TakeUsersWord() {
  const bool isTaken = CanTakeUsersWord();
  if (!isTaken) TellUser(NotificationType::Warning, "SystemMessages/does_not_count_while_lost");
  return isTaken;
}

bool TakeUsersWordSince(double monotonicSeconds) {
  if (!TakeUsersWord()) return false;
  const bool isTaken = SingletonOf<TrackingWatch>().KnownSince() <= monotonicSeconds;
  if (!isTaken) TellUser(NotificationType::Warning, "SystemMessages/does_not_count_as_lost_meanwhile");
  return isTaken;
}

}  // namespace plom
