// Every active and enabled component of a type, without a search: the type enters itself in OnEnabled and leaves in
// OnDisabled.
#pragma once

#include <unordered_map>
#include <vector>

namespace plom {

template <class T>
class ActiveList {
 public:
  // In the order in which they came.
  static const std::vector<T*>& All() {
    if (!Left().empty()) DropLeft();
    return Items();
  }
  static void Enter(T* item) { Items().push_back(item); }
  static void Leave(T* item) {
    ++Left()[item];
    if (2 * Left().size() > Items().size()) DropLeft();
  }

 private:
  // Thousands may leave in one frame, so many are dropped together. Who has come back stands behind its old place.
  static void DropLeft() {
    std::erase_if(Items(), [](T* item) {
      const auto left = Left().find(item);
      if (left == Left().end() || left->second == 0) return false;
      --left->second;
      return true;
    });
    Left().clear();
  }

  static std::vector<T*>& Items() {
    static std::vector<T*> items;
    return items;
  }
  static std::unordered_map<T*, int>& Left() {  // how often each has left since the last look
    static std::unordered_map<T*, int> left;
    return left;
  }
};

}  // namespace plom
