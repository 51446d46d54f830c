// Short names for types of events, by the type of their argument or by their purpose.
#pragma once

#include "Event.h"
#include "GeoCoordinate.h"
#include "Guid.h"
#include "PlacemarkData.h"
#include "Placement.h"

namespace plom {

using BooleanEvent = Event<bool>;
using DoubleEvent = Event<double>;
using FloatEvent = Event<float>;
using GeoEvent = Event<const GeoCoordinate&>;
using GuidEvent = Event<const Guid&>;
using IntegerEvent = Event<int>;
using PlacemarkFocusEnterEvent = Event<const PlacemarkPtr&>;
using PlacemarkFocusExitEvent = Event<>;
using PlacemarkSelectedEvent = Event<const PlacemarkPtr&>;
using StringEvent = Event<const std::string&>;
using Vector3Event = Event<const Vector3&>;
template <class RealityCapture, class UploadingState>
using VideoUploadingStateChanged = Event<const RealityCapture&, UploadingState>;

}  // namespace plom
