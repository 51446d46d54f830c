// Shows a message while a search loads GIS data, then another one if the search has failed or the result is incomplete.
#pragma once

#include <functional>
#include <optional>

#include "INotificationManager.h"
#include "PlacemarkSearch.h"
#include "Task.h"

namespace plom {

class PlacemarksRequestNotificationsDecorator {
 public:
  using SearchTask = Task<PlacemarksSearchResultPtr>;

  // Finds the scene's notification manager. If there is none, no messages are shown.
  explicit PlacemarksRequestNotificationsDecorator(SearchTask task);

  // Shows a message until the search ends. Then shows a message if records may be missing, and calls the continuation.
  // The continuation must be passed to this method, because a task can have only one continuation.
  SearchTask Decorate(std::function<void(const SearchTask&)> continuation = {});
  // Hides the message that Decorate() has shown. Call this method when the owner is destroyed, because the search may
  // still be running.
  void Dispose();

 private:
  SearchTask _searchTask;
  Ref<INotificationManager> _notificationManager;
  std::optional<Guid> _loadingToastId;
};

// Throws if the GIS is unavailable and the result is empty, because records may exist.
void ThrowIfGisUnavailable(const PlacemarksSearchResult& result);

// Runs a search, shows the messages of PlacemarksRequestNotificationsDecorator, and yields the result. Throws if the
// search or ThrowIfGisUnavailable() throws. If this routine is stopped, the message is hidden.
RoutineOf<PlacemarksSearchResultPtr> SearchAndNotifyUser(RoutineOf<PlacemarksSearchResultPtr> search);

// Shows a message that records are missing, unless all of these records were reported before.
void WarnAboutMissingRecords(const std::vector<std::string>& recordIds);

}  // namespace plom
