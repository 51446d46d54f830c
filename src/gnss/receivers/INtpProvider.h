// Network time, as receivers use it. The phone's own clock may differ by seconds.
#pragma once

#include "DateTime.h"
#include "GnssData.h"

namespace plom {

class INtpProvider {
 public:
  virtual ~INtpProvider() = default;
  virtual UtcTime GetNetworkTime() const = 0;
  virtual UtcTime ToNetworkTime(UtcTime date) const = 0;  // converts a time of the phone's clock
  virtual void OnFix(const GnssData&) {}                  // may correct the network time by the fix's timestamp
};

}  // namespace plom
