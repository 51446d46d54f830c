// Shows messages while GIS data is loading, and about the outcome of the search.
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

  // Uses the scene's notification manager. Without one, there are no messages.
  explicit PlacemarksRequestNotificationsDecorator(SearchTask task);

  // Shows a permanent message until the search ends, then its outcome, and calls the continuation. Pass the
  // continuation here, because a task can have only one.
  SearchTask Decorate(std::function<void(const SearchTask&)> continuation = {});
  // Hides the message. Needed if the owner is destroyed before the search ends.
  void Dispose();

 private:
  SearchTask _task;
  Ref<INotificationManager> _notifications;
  std::optional<Guid> _toastId;
};

// Throws if the GIS is unavailable and no records were found, because there may be some.
void ThrowIfGisUnavailable(const PlacemarksSearchResult& result);

// Runs a search with these messages and yields its result. Throws if the search fails, or if ThrowIfGisUnavailable
// does. If this routine is stopped, the message is hidden.
RoutineOf<PlacemarksSearchResultPtr> SearchWithMessages(RoutineOf<PlacemarksSearchResultPtr> search);

// Shows a message that records are missing, unless all of them were reported before.
void WarnAboutMissingRecords(const std::vector<std::string>& records);

}  // namespace plom
