// Time as receivers tell it, which the phone's own clock may miss by seconds.
#pragma once

#include "DateTime.h"
#include "GnssData.h"

namespace plom {

class INtpProvider {
 public:
  virtual ~INtpProvider() = default;
  virtual UtcTime GetNetworkTime() const = 0;
  virtual UtcTime ToNetworkTime(UtcTime date) const = 0;  // of a moment on the phone's clock
  virtual void OnFix(const GnssData&) {}                  // whose time may tell that the phone's clock is wrong
};

}  // namespace plom
