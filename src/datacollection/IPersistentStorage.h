// Stores entries of one type in a file. If a storage has separate entries for each company and team, all its functions
// use the active company and team.
#pragma once

#include <optional>
#include <vector>

namespace plom {

template <class T>
class IPersistentStorage {
 public:
  virtual ~IPersistentStorage() = default;

  virtual bool IsStorageNullOrEmpty() const = 0;
  // AddToStorage() and RemoveFromStorage() return false if they refuse the entry, SaveStorage() if it writes no file.
  virtual bool AddToStorage(const T& entry) = 0;
  virtual bool RemoveFromStorage(const T& entry) = 0;
  virtual bool SaveStorage() = 0;
  virtual std::vector<T> GetDataFromStorage() const = 0;
};

}  // namespace plom
