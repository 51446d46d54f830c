// A warning that stays for as long as it holds.
#pragma once

#include <string>

#include "Guid.h"

namespace plom {

class PersistentWarning {
 public:
  void Show(const std::string& text);  // in place of the last one; empty: nothing
  void Hide() { Show({}); }

 private:
  std::string _text;
  Guid _id;
};

}  // namespace plom
