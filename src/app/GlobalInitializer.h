// The first component of all: installs the log and what holds for the whole process.
#pragma once

#include "Component.h"

namespace plom {

class GlobalInitializer : public Component {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;
};

}  // namespace plom
