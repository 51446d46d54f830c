// What the user has to know of the scene in sight, told for as long as it holds: it does not follow him, or has left
// him.
#pragma once

#include "Guid.h"
#include "MainScenePart.h"

namespace plom {

class SceneNotices : public MainScenePart {
 public:
  void OnFirstFrame() override;

 private:
  struct Notice {
    const char* Term;
    std::optional<Guid> Shown;
  };
  void Update();
  static void Show(Notice& notice, bool isWanted);

  Notice _lost{"SystemMessages/tracking_lost", {}}, _left{"SystemMessages/scene_drifted_away", {}};
};

}  // namespace plom
