// The loading overlay of a screen area, shared by whoever is busy there.
#pragma once

namespace plom {

class ILoaderController {
 public:
  virtual ~ILoaderController() = default;
  virtual void ShowLoader() = 0;               // one more is busy
  virtual void HideLoader() = 0;               // one less; the overlay goes with the last
  virtual void ResetLoaderAfterTimeout() = 0;  // gone at once, however many are busy
};

}  // namespace plom
