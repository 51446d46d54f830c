// A list of all active and enabled components of a type. They add themselves in OnEnabled and remove themselves in
// OnDisabled, so no search is needed.
#pragma once

#include <unordered_map>
#include <vector>

namespace plom {

template <class T>
class ActiveList {
 public:
  // Returns all active and enabled components of this type, in the order in which they were enabled.
  static const std::vector<T*>& All() {
    if (!PendingRemovalCounts().empty()) ApplyRemovals();
    return Items();
  }
  static void Add(T* item) { Items().push_back(item); }
  static void Remove(T* item) {
    ++PendingRemovalCounts()[item];
    if (2 * PendingRemovalCounts().size() > Items().size()) ApplyRemovals();
  }

 private:
  // Erases all items for which Remove() was called. Thousands may be disabled in one frame, and erasing them together
  // is much faster. An item that was added again after its removal keeps its newest entry.
  static void ApplyRemovals() {
    std::erase_if(Items(), [](T* item) {
      const auto pendingRemovalCount = PendingRemovalCounts().find(item);
      if (pendingRemovalCount == PendingRemovalCounts().end() || pendingRemovalCount->second == 0) return false;
      --pendingRemovalCount->second;
      return true;
    });
    PendingRemovalCounts().clear();
  }

  static std::vector<T*>& Items() {
    static std::vector<T*> items;
    return items;
  }
  // Returns for each item how many of its entries must still be erased.
  static std::unordered_map<T*, int>& PendingRemovalCounts() {
    static std::unordered_map<T*, int> pendingRemovalCounts;
    return pendingRemovalCounts;
  }
};

}  // namespace plom
