// Throws std::invalid_argument if a callback is missing.
#pragma once

#include "ThrowIfEmpty.h"

namespace plom {

template <class Success, class Error, class... Data>
void ExpectCallbacks(const Success& successCallback, const Error& errorCallback, const Data&... dataReceivedCallback) {
  ThrowIfEmpty(successCallback, "successCallback");
  ThrowIfEmpty(errorCallback, "errorCallback");
  (ThrowIfEmpty(dataReceivedCallback, "dataReceivedCallback"), ...);
}

}  // namespace plom
