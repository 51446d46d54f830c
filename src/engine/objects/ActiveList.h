// Every active and enabled component of a type, without a search: the type enters itself in OnEnabled and leaves in
// OnDisabled.
#pragma once

#include <algorithm>
#include <vector>

namespace plom {

template <class T>
class ActiveList {
 public:
  static const std::vector<T*>& All() { return Items(); }
  static void Enter(T* item) { Items().push_back(item); }
  static void Leave(T* item) {
    auto& items = Items();
    const auto place = std::find(items.rbegin(), items.rend(), item);  // the last ones go first
    if (place != items.rend()) items.erase(std::next(place).base());
  }

 private:
  static std::vector<T*>& Items() {
    static std::vector<T*> items;
    return items;
  }
};

}  // namespace plom
