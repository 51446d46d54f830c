// A warning that stays on the screen until Hide() is called.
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
  Guid _notificationId;
};

}  // namespace plom
