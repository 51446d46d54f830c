// Wraps callbacks. They do nothing any more after their owner has closed the gate or was destroyed.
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
    return [open = std::weak_ptr<char>(_openToken), callback = std::move(callback)](const auto&... arguments) {
      if (!open.expired()) callback(arguments...);
    };
  }

  // For callbacks on any thread. The wrapped callback runs on the main thread.
  template <class Callback>
  auto PassToMainThread(Callback callback) const {
    return
        [pass = Pass(std::move(callback))](const auto&... arguments) { PostToMainThread([=] { pass(arguments...); }); };
  }

  // Disables all callbacks that were wrapped until now.
  void Close() { _openToken = std::make_shared<char>(); }

 private:
  std::shared_ptr<char> _openToken = std::make_shared<char>();
};

}  // namespace plom
