// Shows the newest log lines in front of all screens. Collects lines of all threads from its creation on, even while it
// is hidden.
#pragma once

#include <deque>
#include <mutex>

#include "EngineLog.h"
#include "Graphics2d.h"

namespace plom {

class ConsoleController : public Component {
 public:
  static constexpr std::size_t MAX_LINES = 20;  // plus the newest line
  Ref<TextGraphic> Text;

  void Show();
  void Hide();
  bool IsShown() const;

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  struct Lines {
    std::mutex Mutex;
    std::deque<std::string> Texts;
    bool HasChanged = true;
  };
  const std::shared_ptr<Lines> _lines = std::make_shared<Lines>();
  Subscription _logSubscription;
};

void BuildConsole(SceneObject& root);

}  // namespace plom
