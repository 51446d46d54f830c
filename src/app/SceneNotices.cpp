#include "SceneNotices.h"

#include "Clock.h"
#include "INotificationManager.h"
#include "Localisation.h"
#include "MobileMainSceneManager.h"
#include "PlacemarksManager.h"
#include "PositionAccuracyManager.h"
#include "Scene.h"
#include "ToastPlace.h"

namespace plom {

void SceneNotices::OnFirstFrame() {
  constexpr double PERIOD_SECONDS = 0.2;
  constexpr double SHORTEST_LOSS = 1;     // seconds
  constexpr double AFTER_THE_NEWS = 4.5;  // a short message has told of it until then
  _place = &SingletonOf<ToastPlace>();
  const Ref<PositionAccuracyManager> accuracy(&SingletonOf<PositionAccuracyManager>());
  _notices = {
      {"SystemMessages/tracking_lost", [] { return SingletonOf<TrackingWatch>().SecondsLost() >= SHORTEST_LOSS; }},
      {"SystemMessages/scene_drifted_away", [=] { return accuracy->HasSceneLeft(); }},
      {"SystemMessages/scene_may_stand_elsewhere", [=] { return accuracy->IsPlaceDoubtful(); }, AFTER_THE_NEWS},
      {"SystemMessages/partial_success",
       [] {
         return SingletonOf<PlacemarksManager>().IsMissingNear(SingletonOf<UserLocationManager>().GetUserLocation());
       },
       AFTER_THE_NEWS},
      {"SystemMessages/scene_may_be_turned", [=] { return accuracy->IsHeadingDoubtful(); }, AFTER_THE_NEWS},
      {"SystemMessages/receiver_is_silent",
       [=, this] { return accuracy->IsReceiverSilent() && Main().CurrentOptions().GnssMode != GnssMode::Internal; },
       AFTER_THE_NEWS}};
  StartTimer("Update", PERIOD_SECONDS, PERIOD_SECONDS, [this] { Update(); });
}

void SceneNotices::Update() {
  if (!Main().Allows(Activity::SeeingTheScene)) return Show(nullptr);
  const double now = CurrentClock().MonotonicSeconds();
  const Notice* gravest = nullptr;
  for (Notice& notice : _notices) {
    const bool holds = notice.Holds();
    notice.Since = holds ? std::optional(notice.Since.value_or(now)) : std::nullopt;
    if (holds && !gravest && now >= *notice.Since + notice.Delay) gravest = &notice;
  }
  Show(gravest && IsRoomForOne() ? gravest : nullptr);
}

// Beside a sheet it would lie on fields, or where the cursor aims.
bool SceneNotices::IsRoomForOne() const {
  constexpr float LARGEST_SHEET = 0.4f;  // of the screen
  return _place->LargestSheet() < LARGEST_SHEET;
}

void SceneNotices::Show(const Notice* notice) {
  if (notice == _shown) return;
  auto& toasts = SingletonOf<INotificationManager>();
  if (_shown) toasts.HideNotification(_toast);
  _shown = notice;
  if (notice) _toast = toasts.ShowNotificationPermanent(NotificationType::Warning, Localise(notice->Term));
}

}  // namespace plom
