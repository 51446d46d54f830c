#include "PlacemarksRequestNotificationsDecorator.h"

#include <unordered_set>

#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"
#include "SignedIn.h"

namespace plom {
namespace {

constexpr const char* INCOMPLETE = "SystemMessages/partial_success";

struct ToldRecords : Component {
  std::unordered_set<std::string> Ids;
};

void ReportOutcome(const PlacemarksRequestNotificationsDecorator::SearchTask& task,
                   INotificationManager& notifications) {
  if (task.IsCanceled() && !task.IsFaulted()) return;
  if (MustSignInAgain()) return;  // he reads that instead, once he is led to sign in
  const PlacemarksSearchResultPtr result = task.IsFaulted() ? nullptr : task.Result();
  if (!result)
    notifications.ShowNotification(NotificationType::Warning, Localise("SystemMessages/request_failed_or_time_out"));
  else if (result->Status == PlacemarksSearchStatus::GisUnavailable)
    notifications.ShowNotification(NotificationType::Warning, Localise("SystemMessages/gis_unavailable"));
  else if (result->Status == PlacemarksSearchStatus::PartialSuccess)
    notifications.ShowNotification(NotificationType::Info, Localise(INCOMPLETE));
  else
    WarnAboutMissingRecords(result->PlacemarkBaseDataList.SkippedIds);
}

// Once, as a search through a crowded scene takes longer than a frame has.
const Ref<NotificationManager>& Notifications() {
  static Ref<NotificationManager> known;
  if (!known) known = FindComponent<NotificationManager>();
  return known;
}

}  // namespace

PlacemarksRequestNotificationsDecorator::PlacemarksRequestNotificationsDecorator(SearchTask task)
    : _task(std::move(task)), _notifications(Notifications().Get()) {}

PlacemarksRequestNotificationsDecorator::SearchTask PlacemarksRequestNotificationsDecorator::Decorate(
    std::function<void(const SearchTask&)> continuation) {
  if (_notifications)
    _toast = _notifications->ShowNotificationPermanent(NotificationType::Info,
                                                       Localise("SystemMessages/retrieving_gis_data"));
  _task.ContinueWith([notifications = _notifications, toast = _toast, continuation](const SearchTask& task) {
    if (notifications && toast) {
      notifications->HideNotification(*toast);
      ReportOutcome(task, *notifications);
    }
    if (continuation) continuation(task);
  });
  return _task;
}

void PlacemarksRequestNotificationsDecorator::Dispose() {
  if (_notifications && _toast) _notifications->HideNotification(*_toast);
}

void ThrowIfGisUnavailable(const PlacemarksSearchResult& found) {
  if (found.Status == PlacemarksSearchStatus::GisUnavailable && found.PlacemarkBaseDataList.empty())
    throw std::runtime_error("The GIS is unavailable.");
}

RoutineOf<PlacemarksSearchResultPtr> SearchWithMessages(RoutineOf<PlacemarksSearchResultPtr> search) {
  PlacemarksRequestNotificationsDecorator decorator(AsTask(std::move(search)));
  const auto searching = decorator.Decorate();
  const std::shared_ptr<void> toast(nullptr, [&](void*) { decorator.Dispose(); });
  co_yield searching.Run();
  const PlacemarksSearchResultPtr found = searching.Result();
  ThrowIfGisUnavailable(*found);
  co_yield found;
}

void WarnAboutMissingRecords(const std::vector<std::string>& records) {
  if (records.empty() || !Notifications()) return;
  auto& told = Notifications()->Object().GetOrAdd<ToldRecords>().Ids;
  const std::size_t before = told.size();
  told.insert(records.begin(), records.end());
  if (told.size() > before) Notifications()->ShowNotification(NotificationType::Info, Localise(INCOMPLETE));
}

}  // namespace plom
