// Wraps callbacks. A wrapped callback does nothing after the gate was closed or destroyed.
#pragma once

#include <functional>
#include <memory>

#include "MainThread.h"

namespace plom {

class CallbackGate {
 public:
  // Wraps a callback that is called on the main thread.
  template <class Callback>
  auto Wrap(Callback callback) const {
    return [openToken = std::weak_ptr<char>(_openToken), callback = std::move(callback)](const auto&... arguments) {
      if (!openToken.expired()) callback(arguments...);
    };
  }

  // Wraps a callback that may be called on any thread. The callback itself runs on the main thread.
  template <class Callback>
  auto WrapForMainThread(Callback callback) const {
    return [wrappedCallback = Wrap(std::move(callback))](const auto&... arguments) {
      PostToMainThread([=] { wrappedCallback(arguments...); });
    };
  }

  // Disables all callbacks that were wrapped until now.
  void Close() { _openToken = std::make_shared<char>(); }

 private:
  std::shared_ptr<char> _openToken = std::make_shared<char>();
};

}  // namespace plom
