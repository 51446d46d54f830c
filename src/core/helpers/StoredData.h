// Values of the running scene that several components share.
#pragma once

#include "Event.h"

namespace plom {

struct StoredBooleanData {
  bool Data = false;
};

// The value of a slider, which is stored after multiplication by a factor.
class StoredFloatData {
 public:
  explicit StoredFloatData(float factor = 1) : Factor(factor) {}

  Event<float> ValueChanged;  // with the stored value
  float Factor;               // the next SetData() multiplies its value by it

  float Data() const { return _data; }
  void SetData(float value) {
    _data = value * Factor;
    ValueChanged.Invoke(_data);
  }
  float DataWithoutFactor() const { return Factor == 0 ? _data : _data / Factor; }

 private:
  float _data = 0;
};

}  // namespace plom
