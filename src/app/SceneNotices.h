// What the user has to know of the scene in sight, told for as long as it holds: the gravest alone.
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
    std::function<bool()> Holds;
    double Delay = 0;             // seconds for which it has to hold before it is told
    std::optional<double> Since;  // monotonic seconds
  };
  void Update();
  bool IsRoomForOne() const;
  void Show(const Notice* notice);

  std::vector<Notice> _notices;  // the gravest first
  const Notice* _shown = nullptr;
  Guid _toast;
  Ref<class ToastPlace> _place;
};

}  // namespace plom
