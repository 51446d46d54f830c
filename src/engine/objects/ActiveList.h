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
    if (!Removals().empty()) ApplyRemovals();
    return Items();
  }
  static void Enter(T* item) { Items().push_back(item); }
  static void Leave(T* item) {
    ++Removals()[item];
    if (2 * Removals().size() > Items().size()) ApplyRemovals();
  }

 private:
  // Removes many items together, as thousands may be disabled in one frame. An item that has been enabled again has two
  // entries: the older one is removed.
  static void ApplyRemovals() {
    std::erase_if(Items(), [](T* item) {
      const auto removals = Removals().find(item);
      if (removals == Removals().end() || removals->second == 0) return false;
      --removals->second;
      return true;
    });
    Removals().clear();
  }

  static std::vector<T*>& Items() {
    static std::vector<T*> items;
    return items;
  }
  static std::unordered_map<T*, int>& Removals() {  // number of entries of each item that are still to be removed
    static std::unordered_map<T*, int> removals;
    return removals;
  }
};

}  // namespace plom
