// Values that several components share while the application runs.
#pragma once

#include "Event.h"

namespace plom {

struct StoredBooleanData {
  bool Data = false;
};

// Stores the value of a slider, multiplied by a factor.
class StoredFloatData {
 public:
  explicit StoredFloatData(float factor = 1) : Factor(factor) {}

  Event<float> ValueChanged;  // passes the stored value
  float Factor;               // SetData() multiplies its argument by this factor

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
