#include "PlacemarksRequestNotificationsDecorator.h"

#include <unordered_set>

#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"
#include "SignedIn.h"

namespace plom {
namespace {

constexpr const char* INCOMPLETE_TERM = "SystemMessages/partial_success";

struct ReportedRecords : Component {
  std::unordered_set<std::string> Ids;
};

void ReportOutcome(const PlacemarksRequestNotificationsDecorator::SearchTask& task,
                   INotificationManager& notifications) {
  if (task.IsCanceled() && !task.IsFaulted()) return;
  if (MustSignInAgain()) return;  // the sign-in screen will show a message instead
  const PlacemarksSearchResultPtr result = task.IsFaulted() ? nullptr : task.Result();
  if (!result)
    notifications.ShowNotification(NotificationType::Warning, Localise("SystemMessages/request_failed_or_time_out"));
  else if (result->Status == PlacemarksSearchStatus::GisUnavailable)
    notifications.ShowNotification(NotificationType::Warning, Localise("SystemMessages/gis_unavailable"));
  else if (result->Status == PlacemarksSearchStatus::PartialSuccess)
    notifications.ShowNotification(NotificationType::Info, Localise(INCOMPLETE_TERM));
  else
    WarnAboutMissingRecords(result->PlacemarkBaseDataList.SkippedIds);
}

// Returns the notification manager. It is cached, as a search among many objects takes longer than a frame.
const Ref<NotificationManager>& Notifications() {
  static Ref<NotificationManager> cachedManager;
  if (!cachedManager) cachedManager = FindComponent<NotificationManager>();
  return cachedManager;
}

}  // namespace

PlacemarksRequestNotificationsDecorator::PlacemarksRequestNotificationsDecorator(SearchTask task)
    : _task(std::move(task)), _notifications(Notifications().Get()) {}

PlacemarksRequestNotificationsDecorator::SearchTask PlacemarksRequestNotificationsDecorator::Decorate(
    std::function<void(const SearchTask&)> continuation) {
  if (_notifications)
    _toastId = _notifications->ShowNotificationPermanent(NotificationType::Info,
                                                         Localise("SystemMessages/retrieving_gis_data"));
  _task.ContinueWith([notifications = _notifications, toast = _toastId, continuation](const SearchTask& task) {
    if (notifications && toast) {
      notifications->HideNotification(*toast);
      ReportOutcome(task, *notifications);
    }
    if (continuation) continuation(task);
  });
  return _task;
}

void PlacemarksRequestNotificationsDecorator::Dispose() {
  if (_notifications && _toastId) _notifications->HideNotification(*_toastId);
}

void ThrowIfGisUnavailable(const PlacemarksSearchResult& result) {
  if (result.Status == PlacemarksSearchStatus::GisUnavailable && result.PlacemarkBaseDataList.empty())
    throw std::runtime_error("The GIS is unavailable.");
}

RoutineOf<PlacemarksSearchResultPtr> SearchWithMessages(RoutineOf<PlacemarksSearchResultPtr> search) {
  PlacemarksRequestNotificationsDecorator decorator(AsTask(std::move(search)));
  const auto searchTask = decorator.Decorate();
  const std::shared_ptr<void> toast(nullptr, [&](void*) { decorator.Dispose(); });
  co_yield searchTask.Run();
  const PlacemarksSearchResultPtr result = searchTask.Result();
  ThrowIfGisUnavailable(*result);
  co_yield result;
}

void WarnAboutMissingRecords(const std::vector<std::string>& records) {
  if (records.empty() || !Notifications()) return;
  auto& reportedIds = Notifications()->Object().GetOrAdd<ReportedRecords>().Ids;
  const std::size_t previousCount = reportedIds.size();
  reportedIds.insert(records.begin(), records.end());
  if (reportedIds.size() > previousCount)
    Notifications()->ShowNotification(NotificationType::Info, Localise(INCOMPLETE_TERM));
}

}  // namespace plom
