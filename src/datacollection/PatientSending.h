// One request at a time behind the loading sign. A silent service gives the screen back after a while; its answer is
// still awaited, and counts when it comes.
#pragma once

#include "ILoaderController.h"
#include "Task.h"

namespace plom {

class PatientSending {
 public:
  static constexpr double PATIENCE_SECONDS = 45;

  // Several on one host need names of their own.
  explicit PatientSending(Component& host, std::string name = "Sending") : _host(&host), _name(std::move(name)) {}

  // Of two sendings at the same time the second only waits for the first one's answer. onEnded is told the failure, or
  // none.
  void Send(const Ref<ILoaderController>& loader, const std::function<Routine()>& begin,
            std::function<void(std::exception_ptr)> onEnded, std::function<void()> onSilence);

 private:
  void StopWaiting();

  const Ref<Component> _host;
  const std::string _name;  // also of the timer
  std::shared_ptr<void> _overlay;
  RoutineHandle _sending;
};

}  // namespace plom
