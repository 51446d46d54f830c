// Shows the newest log lines in front of other screens. While hidden, it still collects the lines of all threads.
#pragma once

#include <deque>
#include <mutex>

#include "EngineLog.h"
#include "Graphics2d.h"

namespace plom {

class ConsoleController : public Component {
 public:
  static constexpr std::size_t MAX_LINES = 20;  // in addition to the newest line, so 21 lines are visible
  Ref<TextGraphic> Text;

  void Show();
  void Hide();
  bool IsShown() const;

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  struct LogLines {
    std::mutex Mutex;
    std::deque<std::string> Lines;
    bool HaveLinesChanged = true;
  };
  const std::shared_ptr<LogLines> _logLines = std::make_shared<LogLines>();
  Subscription _logSubscription;
};

void BuildConsole(SceneObject& root);

}  // namespace plom
