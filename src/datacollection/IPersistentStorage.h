// Stores entries of one type in a file, separately for each company and team. All functions use the active company and
// team.
#pragma once

#include <optional>
#include <vector>

namespace plom {

template <class T>
class IPersistentStorage {
 public:
  virtual ~IPersistentStorage() = default;

  virtual bool IsStorageNullOrEmpty() const = 0;
  // The next three functions return false if nothing was added, removed or written.
  virtual bool AddToStorage(const T& entry) = 0;
  virtual bool RemoveFromStorage(const T& entry) = 0;
  virtual bool SaveStorage() = 0;
  virtual std::vector<T> GetDataFromStorage() const = 0;
};

}  // namespace plom
