// The last lines of the log over everything. It collects them from the start, shown or not, from any thread.
#pragma once

#include <deque>
#include <mutex>

#include "EngineLog.h"
#include "Graphics2d.h"

namespace plom {

class ConsoleController : public Component {
 public:
  static constexpr std::size_t MAX_LINES = 20;  // and the newest one
  Ref<TextGraphic> Text;

  void Show();
  void Hide();
  bool IsShown() const;

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  struct Lines {
    std::mutex Guard;
    std::deque<std::string> Texts;
    bool AreNew = true;
  };
  const std::shared_ptr<Lines> _lines = std::make_shared<Lines>();
  Subscription _log;
};

void BuildConsole(SceneObject& root);

}  // namespace plom
