#include "PlacemarksRequestNotificationsDecorator.h"

#include <unordered_set>

#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"
#include "SignedIn.h"

namespace plom {
namespace {

constexpr const char* INCOMPLETE_DATA_TERM = "SystemMessages/partial_success";

struct ReportedMissingRecords : Component {
  std::unordered_set<std::string> Ids;
};

void ReportSearchOutcome(const PlacemarksRequestNotificationsDecorator::SearchTask& task,
                         INotificationManager& notificationManager) {
  if (task.IsCanceled() && !task.IsFaulted()) return;
  if (MustSignInAgain()) return;  // the sign-in screen will show a message instead
  const PlacemarksSearchResultPtr result = task.IsFaulted() ? nullptr : task.Result();
  if (!result)
    notificationManager.ShowNotification(NotificationType::Warning,
                                         Localise("SystemMessages/request_failed_or_time_out"));
  else if (result->Status == PlacemarksSearchStatus::GisUnavailable)
    notificationManager.ShowNotification(NotificationType::Warning, Localise("SystemMessages/gis_unavailable"));
  else if (result->Status == PlacemarksSearchStatus::PartialSuccess)
    notificationManager.ShowNotification(NotificationType::Info, Localise(INCOMPLETE_DATA_TERM));
  else
    WarnAboutMissingRecords(result->PlacemarkBaseDataList.SkippedIds);
}

// Returns the scene's notification manager, or null. The manager is cached, because FindComponent() may take longer
// than a frame in a scene with many objects.
const Ref<NotificationManager>& FindNotificationManager() {
  static Ref<NotificationManager> cachedManager;
  if (!cachedManager) cachedManager = FindComponent<NotificationManager>();
  return cachedManager;
}

}  // namespace

PlacemarksRequestNotificationsDecorator::PlacemarksRequestNotificationsDecorator(SearchTask task)
    : _searchTask(std::move(task)), _notificationManager(FindNotificationManager().Get()) {}

PlacemarksRequestNotificationsDecorator::SearchTask PlacemarksRequestNotificationsDecorator::Decorate(
    std::function<void(const SearchTask&)> continuation) {
  if (_notificationManager)
    _loadingToastId = _notificationManager->ShowNotificationPermanent(NotificationType::Info,
                                                                      Localise("SystemMessages/retrieving_gis_data"));
  _searchTask.ContinueWith([notificationManager = _notificationManager, loadingToastId = _loadingToastId,
                            continuation](const SearchTask& task) {
    if (notificationManager && loadingToastId) {
      notificationManager->HideNotification(*loadingToastId);
      ReportSearchOutcome(task, *notificationManager);
    }
    if (continuation) continuation(task);
  });
  return _searchTask;
}

void PlacemarksRequestNotificationsDecorator::Dispose() {
  if (_notificationManager && _loadingToastId) _notificationManager->HideNotification(*_loadingToastId);
}

void ThrowIfGisUnavailable(const PlacemarksSearchResult& result) {
  if (result.Status == PlacemarksSearchStatus::GisUnavailable && result.PlacemarkBaseDataList.empty())
    throw std::runtime_error("The GIS is unavailable.");
}

RoutineOf<PlacemarksSearchResultPtr> SearchAndNotifyUser(RoutineOf<PlacemarksSearchResultPtr> search) {
  PlacemarksRequestNotificationsDecorator decorator(AsTask(std::move(search)));
  const auto searchTask = decorator.Decorate();
  const std::shared_ptr<void> toastHider(nullptr, [&](void*) { decorator.Dispose(); });
  co_yield searchTask.Run();
  const PlacemarksSearchResultPtr result = searchTask.Result();
  ThrowIfGisUnavailable(*result);
  co_yield result;
}

void WarnAboutMissingRecords(const std::vector<std::string>& recordIds) {
  if (recordIds.empty() || !FindNotificationManager()) return;
  auto& reportedIds = FindNotificationManager()->Object().GetOrAdd<ReportedMissingRecords>().Ids;
  const std::size_t previousCount = reportedIds.size();
  reportedIds.insert(recordIds.begin(), recordIds.end());
  if (reportedIds.size() > previousCount)
    FindNotificationManager()->ShowNotification(NotificationType::Info, Localise(INCOMPLETE_DATA_TERM));
}

}  // namespace plom
