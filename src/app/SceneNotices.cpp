#include "SceneNotices.h"

#include "INotificationManager.h"
#include "Localisation.h"
#include "MobileMainSceneManager.h"
#include "PositionAccuracyManager.h"
#include "Scene.h"

namespace plom {

void SceneNotices::OnFirstFrame() {
  constexpr double PERIOD_SECONDS = 0.2;
  StartTimer("Update", PERIOD_SECONDS, PERIOD_SECONDS, [this] { Update(); });
}

void SceneNotices::Update() {
  constexpr double SHORTEST_LOSS = 1;  // seconds
  const bool isInSight = Main().Allows(Activity::SeeingTheScene);
  const bool isLost = SingletonOf<TrackingWatch>().SecondsLost() >= SHORTEST_LOSS;
  Show(_lost, isInSight && isLost);
  Show(_left, isInSight && !isLost && SingletonOf<PositionAccuracyManager>().HasSceneLeft());
}

void SceneNotices::Show(Notice& notice, bool isWanted) {
  if (isWanted == notice.Shown.has_value()) return;
  auto& toasts = SingletonOf<INotificationManager>();
  if (isWanted)
    notice.Shown = toasts.ShowNotificationPermanent(NotificationType::Warning, Localise(notice.Term));
  else
    toasts.HideNotification(*std::exchange(notice.Shown, {}));
}

}  // namespace plom
