// What keeps the scene in its place while the user walks.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Corrections : public MainScenePart {
 public:
  void ResumeLocationCorrections() { Missing("the correction of positions"); }
  void PauseLocationCorrections() {}
};

}  // namespace plom
