// Time as receivers tell it, which the phone's own clock may miss by seconds.
#pragma once

#include "DateTime.h"

namespace plom {

class INtpProvider {
 public:
  virtual ~INtpProvider() = default;
  virtual UtcTime GetNetworkTime() const = 0;
  virtual UtcTime ToNetworkTime(UtcTime date) const = 0;  // of a moment on the phone's clock
};

}  // namespace plom
