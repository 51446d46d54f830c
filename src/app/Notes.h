// Opens the screen on which the user writes a note to the office.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Notes : public MainScenePart {
 public:
  void CreateReportingScreen();
  void DestroyReportingScreen();

 private:
  Ref<class ReportCreationController> _reportCreationController;
};

}  // namespace plom
