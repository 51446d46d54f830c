// A dark panel with a few widgets, for screens on which the user aims with the centre of the display. In portrait it is
// at the lower edge, in landscape in the lower right corner.
#pragma once

#include "Screens.h"

namespace plom {

class ControlPanel : public Component {
 public:
  void OnCreated() override { OnEveryFrame(); }
  void OnEveryFrame() override;
};

// Adds an empty panel. The panel arranges its widgets one below the other, and is as high as all of them.
SceneObject& AddControlPanel(SceneObject& screen);
// Adds an empty row for buttons, which will share its width.
SceneObject& AddButtonRow(SceneObject& panel);

}  // namespace plom
