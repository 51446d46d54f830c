// Lets callbacks through to their owner until it closes the gate or is gone.
#pragma once

#include <functional>
#include <memory>

#include "MainThread.h"

namespace plom {

class CallbackGate {
 public:
  // For callbacks on the main thread.
  template <class Callback>
  auto Pass(Callback callback) const {
    return [open = std::weak_ptr<char>(_open), callback = std::move(callback)](const auto&... arguments) {
      if (!open.expired()) callback(arguments...);
    };
  }

  // For callbacks on any thread: they go on on the main thread.
  template <class Callback>
  auto PassToMainThread(Callback callback) const {
    return
        [pass = Pass(std::move(callback))](const auto&... arguments) { PostToMainThread([=] { pass(arguments...); }); };
  }

  // What was handed out so far ends here.
  void Close() { _open = std::make_shared<char>(); }

 private:
  std::shared_ptr<char> _open = std::make_shared<char>();
};

}  // namespace plom
