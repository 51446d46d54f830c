// The loading overlay of a part of the screen. It is visible while at least one operation needs it.
#pragma once

#include <memory>

#include "Ref.h"

namespace plom {

class ILoaderController {
 public:
  virtual ~ILoaderController() = default;
  virtual void ShowLoader() = 0;               // call this when an operation starts
  virtual void HideLoader() = 0;               // call this when an operation ends. The last call hides the overlay
  virtual void ResetLoaderAfterTimeout() = 0;  // hides the overlay at once, also while operations run
};

// Shows the overlay until the last copy of the returned token is destroyed. The loader may be null.
inline std::shared_ptr<void> ShowLoaderUntilReleased(const Ref<ILoaderController>& loader) {
  if (!loader) return nullptr;
  loader->ShowLoader();
  return std::shared_ptr<void>(nullptr, [loader](void*) {
    if (loader) loader->HideLoader();
  });
}

}  // namespace plom
