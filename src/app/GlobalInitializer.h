// The first component of the application. Sets up the log, the language and other settings of the whole process.
#pragma once

#include "Component.h"

namespace plom {

class GlobalInitializer : public Component {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;
};

}  // namespace plom
