// What a source of fixes says of a callback that is missing.
#pragma once

#include "ExpectGiven.h"

namespace plom {

template <class Success, class Error, class... Data>
void ExpectCallbacks(const Success& successCallback, const Error& errorCallback, const Data&... dataReceivedCallback) {
  ExpectGiven(successCallback, "successCallback");
  ExpectGiven(errorCallback, "errorCallback");
  (ExpectGiven(dataReceivedCallback, "dataReceivedCallback"), ...);
}

}  // namespace plom
