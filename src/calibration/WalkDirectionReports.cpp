/*
 * Turns a WalkDirectionState into text for several readers. TelemetryOf() and ToText() visit the
 * described members and choose a format by type, while the other reports name their values one by
 * one. A newly described member therefore turns up in the first two by itself, but has to be added
 * by hand to the others. Queues written as JSON pass through QueueJson(), which shortens them
 * first.
 */
#include "WalkDirectionReports.h"

#include "GeoCoordinateJson.h"
#include "Vector2dConverter.h"

namespace plom {
namespace {

constexpr std::size_t MAX_DETECTED_POSITION_TIMES_ELEMENTS = 50, MAX_QUEUE_ELEMENTS = 40;
constexpr std::string_view TIME_FORMAT = "MM/dd/yyyy HH:mm:ss";
constexpr double METRES_PER_DEGREE = 100000;  // roughly

// Returns the first and the last element, and evenly spaced ones between them. Short lists are returned complete.
template <class T>
std::vector<T> CropQueue(const std::vector<T>& list) {
  if (list.size() <= MAX_QUEUE_ELEMENTS) return list;
  std::vector<T> cropped{list.front()};
  // Carries the fraction of an element that is due. For 100 elements each step adds 0.4, so the
  // sum reaches 1.2 at index 3, that element is taken, and 0.2 is carried on. Subtracting 1
  // instead of resetting to zero keeps the spacing even.
  float dueElementCount = 0;
  for (std::size_t i = 1; i + 1 < list.size(); ++i) {
    dueElementCount += static_cast<float>(MAX_QUEUE_ELEMENTS) / static_cast<float>(list.size());
    if (dueElementCount < 1) continue;
    cropped.push_back(list[i]);
    dueElementCount -= 1;
  }
  cropped.push_back(list.back());
  return cropped;
}

double UnixSeconds(UtcTime time) { return std::chrono::duration<double>(time.time_since_epoch()).count(); }

// Converts at most the newest 50 times, the oldest of them first. With 60 times in the queue, the
// first 10 are left out; an empty queue gives an empty list.
std::vector<double> GetDetectedPositionTimes(const std::deque<UtcTime>& times) {
  std::vector<double> newestTimes;
  const std::size_t count = std::min(times.size(), MAX_DETECTED_POSITION_TIMES_ELEMENTS);
  for (auto time = times.end() - static_cast<std::ptrdiff_t>(count); time != times.end(); ++time)
    newestTimes.push_back(UnixSeconds(*time));
  return newestTimes;
}

// Returns a shortened queue as JSON:
// - of the times, only the newest
// - of the camera's positions, evenly spaced ones
// - of the receiver's positions, evenly spaced ones among those that the detector uses
template <class T>
std::string QueueJson(const WalkDirectionState& state, const std::deque<T>& queue) {
  // CameraPositions and LocalPositions have the same type, so only the address tells them apart.
  // The caller must pass the member of this very state by reference; a copy of CameraPositions
  // would be cut to the receiver's range.
  if constexpr (std::is_same_v<T, UtcTime>)
    return ToJson(GetDetectedPositionTimes(queue));
  else if (static_cast<const void*>(&queue) == &state.CameraPositions)
    return ToJson(CropQueue(std::vector<T>(queue.begin(), queue.end())));
  else
    return ToJson(CropQueue(state.GetRangeElements(queue)));
}

template <class T>
inline constexpr bool IS_QUEUE = false;
template <class T>
inline constexpr bool IS_QUEUE<std::deque<T>> = true;

template <class T>
std::string TelemetryText(const WalkDirectionState& state, const T& value) {
  // The order of the tests matters: bool is also an arithmetic type, so it has to be caught before
  // the numbers. Types that match no test, such as the optional positions, are written as JSON.
  if constexpr (std::is_same_v<T, bool>)
    return value ? "True" : "False";
  else if constexpr (std::is_same_v<T, std::string>)
    return value;
  else if constexpr (std::is_same_v<T, UtcTime>)
    return FormatTime(value, TIME_FORMAT);
  else if constexpr (std::is_same_v<T, Guid> || std::is_arithmetic_v<T> || std::is_enum_v<T>)
    return Format("{0}", value);
  else if constexpr (IS_QUEUE<T>)
    return QueueJson(state, value);
  else
    return ToJson(value);
}

// Returns the sort key of a member's type. Telemetry lists bool first, then text, floating point, enum and all others.
template <class T>
constexpr int TelemetryGroup() {
  return std::is_same_v<T, bool>          ? 0
         : std::is_same_v<T, std::string> ? 1
         : std::is_floating_point_v<T>    ? 2
         : std::is_enum_v<T>              ? 3
                                          : 4;
}

// Measures the straight line from the first to the last point, not the length of the path, so a
// walk that returns to its start gives about 0. Coordinates use one factor for both axes: a
// difference of 0.00005 degrees gives 5 metres.
template <class T>
double DistanceBetweenEnds(const std::vector<T>& points) {
  if (points.size() < 2) return 0;
  if constexpr (std::is_same_v<T, Vector2d>)
    return Vector2d::Distance(points.front(), points.back());
  else
    return METRES_PER_DEGREE * std::hypot(points.front().Latitude - points.back().Latitude,
                                          points.front().Longitude - points.back().Longitude);
}

double DetectionSeconds(const WalkDirectionState& state) {
  return SecondsBetween(state.StartDetection, state.EndDetection);
}

}  // namespace

JsonMap<std::string> TelemetryOf(const WalkDirectionState& state) {
  std::vector<std::pair<int, std::pair<std::string, std::string>>> groupedEntries;
  VisitMembers<WalkDirectionState>([&](std::string_view name, auto member) {
    const auto& memberValue = state.*member;
    groupedEntries.push_back({TelemetryGroup<std::decay_t<decltype(memberValue)>>(),
                              {std::string(name), TelemetryText(state, memberValue)}});
  });
  // The sort is stable, so within one group the members stay in the order in which they were
  // visited.
  std::ranges::stable_sort(groupedEntries, {}, [](const auto& entry) { return entry.first; });
  JsonMap<std::string> texts;
  for (auto& [group, entry] : groupedEntries) texts.push_back(std::move(entry));
  return texts;
}

std::string ToText(const WalkDirectionState& state) {
  std::string json;
  JsonWriter writer(json);
  writer.BeginObject();
  writer.Name("type");
  writer.Value(std::string_view("State"));
  VisitMembers<WalkDirectionState>([&](std::string_view name, auto member) {
    const auto& memberValue = state.*member;
    using T = std::decay_t<decltype(memberValue)>;
    // An empty camera origin is left out altogether. The return ends only this visit, and it must
    // come before Name(), or the object would hold a name without a value.
    if constexpr (std::is_same_v<T, std::optional<Vector2d>>)
      if (!memberValue) return;
    // Queues are JSON already, so they go in raw. An empty geographic origin stays in the output
    // as a default GeoCoordinate, unlike the camera's origin.
    writer.Name(name);
    if constexpr (IS_QUEUE<T>)
      writer.Raw(QueueJson(state, memberValue));
    else if constexpr (std::is_same_v<T, GnssFixMode>)
      writer.Value(std::string_view(ToText(memberValue)));
    else if constexpr (std::is_same_v<T, std::optional<GeoCoordinate>>)
      WriteJson(writer, memberValue.value_or(GeoCoordinate()));
    else
      WriteJson(writer, memberValue);
  });
  writer.EndObject();
  return json;
}

std::string LogTextOf(const WalkDirectionState& state) {
  std::string json;
  JsonWriter writer(json);
  const auto writeMember = [&](std::string_view name, const auto& value) {
    writer.Name(name);
    WriteJson(writer, value);
  };
  writer.BeginObject();
  writeMember("type", std::string("State"));
  writeMember("IsValid", state.IsValid);
  writeMember("Azimuth", state.Azimuth);
  writeMember("CalibrationSessionId", state.CalibrationSessionId);
  writeMember("StartDetection", state.StartDetection);
  writeMember("EndDetection", state.EndDetection);
  writeMember("HorizontalAccuracy", state.HorizontalAccuracy);
  writeMember("CameraBearingAccuracy", state.CameraBearingAccuracy);
  writeMember("BearingAccuracy", state.BearingAccuracy);
  writeMember("BearingDistanceRms", state.BearingDistanceRms);
  writeMember("CameraBearingDistanceRms", state.CameraBearingDistanceRms);
  writeMember("Hertz", state.Hertz);
  // The three distances come from different samples. The first two cover the receiver's newest ten
  // seconds, once in degrees scaled to metres and once in metres, while the camera's distance
  // covers its whole queue. They can therefore differ for the same walk.
  writeMember("WalkedGnssDistance", DistanceBetweenEnds(state.GetRangeElements(state.GeoPositions)));
  writeMember("WalkedLocalDistance", DistanceBetweenEnds(state.GetRangeElements(state.LocalPositions)));
  writeMember("WalkedCameraDistance",
              DistanceBetweenEnds(std::vector(state.CameraPositions.begin(), state.CameraPositions.end())));
  writeMember("CalibrationTime", DetectionSeconds(state));
  writer.EndObject();
  return json;
}

// WalkedDistance is the value that LogTextOf() calls WalkedGnssDistance, so a change to
// DistanceBetweenEnds() or DetectionSeconds() alters both reports.
JsonMap<std::string> ShortSummaryOf(const WalkDirectionState& state) {
  return {{"CalibrationSessionId", state.CalibrationSessionId.Text()},
          {"StartDetection", FormatTime(state.StartDetection, TIME_FORMAT)},
          {"EndDetection", FormatTime(state.EndDetection, TIME_FORMAT)},
          {"HorizontalAccuracy", NumberText(state.HorizontalAccuracy)},
          {"CameraBearingAccuracy", NumberText(state.CameraBearingAccuracy)},
          {"BearingAccuracy", NumberText(state.BearingAccuracy)},
          {"BearingDistanceRms", NumberText(state.BearingDistanceRms)},
          {"CameraBearingDistanceRms", NumberText(state.CameraBearingDistanceRms)},
          {"CalibrationTime", NumberText(DetectionSeconds(state))},
          {"WalkedDistance", NumberText(DistanceBetweenEnds(state.GetRangeElements(state.GeoPositions)))}};
}

std::string DebugTextOf(const WalkDirectionState& s) {
  std::string debugText =
      Format("IsValid: {0} \nInvalidReason: {1} \nAzimuth: {2} \n\n", s.IsValid, s.InvalidReason, s.Azimuth);
  debugText += Format(
      "Bearing: {0} \nBearing error: {1} \nBearing distance rms: {2} \nBearing accuracy: {3} \nBearing quality: {4} \n",
      s.Bearing, s.BearingError, s.BearingDistanceRms, s.BearingAccuracy, s.BearingQuality);
  debugText += Format("GeoPoints count: {0} \nGeoPoints count for processing: {1} \n\n", s.GeoPositions.size(),
                      s.GetCountElementsForProcessing(s.GeoPositions.size()));
  debugText += Format(
      "Camera bearing: {0} \nCamera bearing error: {1} \nCamera bearing distance rms: {2} \nCamera bearing accuracy: "
      "{3} \nCamera bearing quality: {4} \n",
      s.CameraBearing, s.CameraBearingError, s.CameraBearingDistanceRms, s.CameraBearingAccuracy,
      s.CameraBearingQuality);
  debugText += Format("LastCameraDirection: {0} \nCamera position count: {1} \n\n", s.LastCameraDirection,
                      s.CameraPositions.size());
  debugText += Format("Hertz: {0} \nOriginGeoPos: {1} \n", s.Hertz, s.OriginGeoPosition);
  // An empty queue is shown as 0, because back() must not be called on an empty deque.
  return debugText + "Last GeoPos: " + (s.GeoPositions.empty() ? "0" : ToText(s.GeoPositions.back())) +
         " \nLast LocPos: " + (s.LocalPositions.empty() ? "0" : ToText(s.LocalPositions.back()));
}

}  // namespace plom
