// Records of one kind that outlive the run, kept apart by company and team.
#pragma once

#include <optional>
#include <vector>

namespace plom {

template <class T>
class IPersistentStorage {
 public:
  virtual ~IPersistentStorage() = default;

  virtual bool IsStorageNullOrEmpty() const = 0;  // for the active company and team, as all of these
  // Each tells whether it has added, removed or written anything.
  virtual bool AddToStorage(const T& entry) = 0;
  virtual bool RemoveFromStorage(const T& entry) = 0;
  virtual bool SaveStorage() = 0;
  virtual std::vector<T> GetDataFromStorage() const = 0;
};

}  // namespace plom
