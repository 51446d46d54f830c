// The loading overlay of a screen area, shared by whoever is busy there.
#pragma once

#include <memory>

#include "Ref.h"

namespace plom {

class ILoaderController {
 public:
  virtual ~ILoaderController() = default;
  virtual void ShowLoader() = 0;               // one more is busy
  virtual void HideLoader() = 0;               // one less; the overlay goes with the last
  virtual void ResetLoaderAfterTimeout() = 0;  // gone at once, however many are busy
};

// Busy until the last copy goes, however the work ends. The overlay may be none.
inline std::shared_ptr<void> ShowLoaderWhileHeld(const Ref<ILoaderController>& loader) {
  if (!loader) return nullptr;
  loader->ShowLoader();
  return std::shared_ptr<void>(nullptr, [loader](void*) {
    if (loader) loader->HideLoader();
  });
}

}  // namespace plom
