// A dark panel with a few controls, for screens on which the user aims with the middle of the display: below it on an
// upright phone, in the corner of a lying one.
#pragma once

#include "Screens.h"

namespace plom {

class ControlPanel : public Component {
 public:
  void OnCreated() override { OnEveryFrame(); }
  void OnEveryFrame() override;
};

// As high as what stands in its list.
SceneObject& AddControlPanel(SceneObject& screen);
// A row of buttons that share the width.
SceneObject& AddButtonRow(SceneObject& panel);

}  // namespace plom
