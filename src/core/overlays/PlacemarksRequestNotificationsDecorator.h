// Tells the user that GIS data is on its way, and how the search ended.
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

  // Takes the scene's notification manager; without one it only passes the continuation on.
  explicit PlacemarksRequestNotificationsDecorator(SearchTask task);

  // Shows the permanent toast and takes the task's continuation; the given one is called last.
  SearchTask Decorate(std::function<void(const SearchTask&)> continuation = {});
  // Hides the toast of a request whose owner goes before it ends.
  void Dispose();

 private:
  SearchTask _task;
  Ref<INotificationManager> _notifications;
  std::optional<Guid> _toast;
};

// Nothing, while the GIS is away, is a failure: something may well lie there.
void ThrowIfGisUnavailable(const PlacemarksSearchResult& found);

// What the search finds, told to the user, once it is an answer; the toast also ends when this is stopped.
RoutineOf<PlacemarksSearchResultPtr> SearchWithMessages(RoutineOf<PlacemarksSearchResultPtr> search);

// Tells that something is missing, once for each of these records however often they are left out.
void WarnAboutMissingRecords(const std::vector<std::string>& records);

}  // namespace plom
