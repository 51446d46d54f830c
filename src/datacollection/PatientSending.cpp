#include "PatientSending.h"

namespace plom {

void PatientSending::Send(const Ref<ILoaderController>& loader, const std::function<Routine()>& begin,
                          std::function<void(std::exception_ptr)> onEnded, std::function<void()> onSilence) {
  _overlay = HoldOverlay(loader);
  _host->StartTimer(_name, PATIENCE_SECONDS, [this, onSilence = std::move(onSilence)] {
    _overlay = nullptr;
    onSilence();
  });
  if (_sending.IsRunning()) return;
  Task<> task(begin());
  task.ContinueWith([this, onEnded = std::move(onEnded)](const Task<>& ended) {
    StopWaiting();
    onEnded(ended.Exception());
  });
  _sending = RunCoroutine(task, *_host);
}

void PatientSending::StopWaiting() {
  _host->CancelTimer(_name);
  _overlay = nullptr;
}

}  // namespace plom
