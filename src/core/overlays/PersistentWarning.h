// A warning that stays visible until it is hidden.
#pragma once

#include <string>

#include "Guid.h"

namespace plom {

class PersistentWarning {
 public:
  void Show(const std::string& text);  // replaces the previous text. An empty text hides the warning
  void Hide() { Show({}); }

 private:
  std::string _text;
  Guid _id;
};

}  // namespace plom
