/*
 * Turns the measurements of simulated receivers into the formats that the application reads: NMEA
 * sentences for Bluetooth, nmeaINFO records for accessories and JSON for the direct plug-in. A
 * connection attempt stores a pointer into the class's own list of receivers. From then on,
 * Update() takes the new measurements of that receiver's SensorModel in each frame, converts them
 * and passes them on. Bluetooth responses wait in a queue until Update() finds them due, and are
 * sent from there. The other two classes call back through RunInThreadPool, so their callbacks
 * must not rely on running in the caller's thread.
 */
#include "SimulatedReceivers.h"

#include <cmath>
#include <numbers>

#include "GpsUtils.h"
#include "Jobs.h"
#include "PhoneClock.h"
#include "Scene.h"
#include "Text.h"

namespace plom {
namespace {

// NMEA heights are measured from the geoid, so this is subtracted from the ellipsoidal altitude
// and reported beside it. An altitude of 47.5 becomes a height of 1.5 with a separation of 46.
constexpr double GEOID_HEIGHT = 46;  // metres above the ellipsoid

// The checksum is the XOR of all characters between "$" and "*", as two hexadecimal digits. The
// body "AB" gives 0x41 ^ 0x42 = 0x03, so the result is "$AB*03". The cast to unsigned char keeps
// the checksum below 256; a sign-extended character would lead to an index beyond the 16 digits.
std::string NmeaSentence(const std::string& body) {
  unsigned checksum = 0;
  for (const char c : body) checksum ^= static_cast<unsigned char>(c);
  constexpr std::string_view HEX_DIGITS = "0123456789ABCDEF";
  return "$" + body + "*" + HEX_DIGITS[checksum >> 4] + HEX_DIGITS[checksum & 15];
}

// Returns an angle as in NMEA sentences, such as "5130.0420000,N" for 51° 30.042' north.
std::string NmeaAngleText(double degrees, std::size_t degreeDigits, const char* directions) {
  // Two digits, the point and seven decimals. 5.5 minutes give "5.5000000", which is one character
  // short and gets one leading zero.
  constexpr std::size_t MINUTES_WIDTH = 10;
  const double absoluteDegrees = std::abs(degrees);
  std::string wholeDegrees = Format("{0:F0}", std::floor(absoluteDegrees)),
              minutes = Format("{0:F7}", (absoluteDegrees - std::floor(absoluteDegrees)) * 60);
  // The subtraction is unsigned, so the whole degrees must not have more digits than degreeDigits.
  // Two are enough for a latitude and three for a longitude.
  wholeDegrees.insert(0, degreeDigits - wholeDegrees.size(), '0');
  minutes.insert(0, MINUTES_WIDTH - minutes.size(), '0');
  return wholeDegrees + minutes + "," + directions[degrees < 0 ? 1 : 0];
}

// Describes one fix by four sentences. GST and GGA share the same time text. GSA, VTG, the
// satellite count and the dilution values are constant; the noise of the model appears in GST
// only.
std::vector<std::string> NmeaSentences(const Measurement& fix, const SensorModel& model) {
  const double noiseMetres = model.NoiseMetres();
  // Without heights, the two numbers are left empty but their units and commas stay, so that the
  // fields after them keep their positions in the GGA sentence.
  const std::string heightFields =
      model.HasHeights() ? Format("{0:F4},M,{1:F1},M", fix.Location.Altitude - GEOID_HEIGHT, GEOID_HEIGHT) : ",M,,M";
  const std::string timeText = FormatTime(fix.Time, "HHmmss.fff");
  // Splits the horizontal noise evenly between north and east, so that the squares of both parts
  // add up to the square of the whole: 0.02 m gives about 0.0141 m per axis.
  const double noisePerAxis = noiseMetres / std::numbers::sqrt2;
  return {NmeaSentence(Format("GNGST,{0},{1:F3},{2:F3},{2:F3},0.0,{2:F3},{2:F3},{3:F3}", timeText, noiseMetres,
                              noisePerAxis, noiseMetres * 1.5)),
          NmeaSentence("GNGSA,A,3,02,05,07,13,15,20,29,30,,,,,1.3,0.7,1.1"), NmeaSentence("GNVTG,,T,,M,0.0,N,0.0,K,D"),
          NmeaSentence(Format("GNGGA,{0},{1},{2},4,17,0.7,{3},1.0,0001", timeText,
                              NmeaAngleText(fix.Location.Latitude, 2, "NS"),
                              NmeaAngleText(fix.Location.Longitude, 3, "EW"), heightFields))};
}

std::string ToSolutionJson(const Measurement& fix, double noiseMetres) {
  // The time of day plus the whole days since Sunday, for which c_encoding() returns 0. Wednesday
  // 01:00 gives 3 days and 1 hour.
  const auto timeSinceSunday =
      fix.Time - std::chrono::floor<std::chrono::days>(fix.Time) +
      std::chrono::days(std::chrono::weekday(std::chrono::floor<std::chrono::days>(fix.Time)).c_encoding());
  constexpr std::chrono::seconds LEAP_SECONDS(18);  // GPS time is ahead of UTC by the leap seconds
  // Sunday 00:00:00 UTC gives 18000, because the leap seconds are added before the conversion to
  // milliseconds.
  const std::string timeOfWeek =
      std::to_string(std::chrono::round<std::chrono::milliseconds>(timeSinceSunday + LEAP_SECONDS).count());
  // Unlike the NMEA formats, this one takes angles in radians and the altitude above the
  // ellipsoid, so GEOID_HEIGHT is not subtracted here. The vertical accuracy is 1.5 times the
  // horizontal one, as in the other formats.
  return "{\"mWeekTime\":{\"mWeek\":250,\"mTimeOfWeekMS\":" + timeOfWeek +
         ",\"mUtcOffsetSecs\":" + std::to_string(LEAP_SECONDS.count()) + "},\"mModeType\":4," +
         "\"mPosition\":{\"mLatitude\":" + NumberText(GpsUtils::ConvertToRadians(fix.Location.Latitude)) +
         ",\"mLongitude\":" + NumberText(GpsUtils::ConvertToRadians(fix.Location.Longitude)) +
         ",\"mAltitude\":" + NumberText(fix.Location.Altitude) + ",\"mAltitudeIsHAE\":true}," +
         "\"mCEA\":{\"mHorizontal\":" + NumberText(noiseMetres) + ",\"mVertical\":" + NumberText(noiseMetres * 1.5) +
         "}," + "\"mDOPInfo\":{\"mPDOP\":1.3,\"mHDOP\":0.7,\"mVDOP\":1.1,\"mTDOP\":0.9}," +
         "\"mAugmentation\":{\"mSolutionType\":4,\"mFrequencyTypes\":[1,2]}," +
         "\"mSatellites\":[{\"mPRN\":2,\"mSystem\":1},{\"mPRN\":5,\"mSystem\":1}]}";
}

nmeaINFO ToNmeaInfo(const Measurement& fix, double noiseMetres) {
  const auto fixDay = std::chrono::floor<std::chrono::days>(fix.Time);
  const std::chrono::year_month_day date(fixDay);
  // Rounding down to milliseconds first makes subseconds() below count milliseconds.
  const std::chrono::hh_mm_ss timeOfDay(std::chrono::floor<std::chrono::milliseconds>(fix.Time - fixDay));
  const auto toInt = [](auto part) { return static_cast<int>(part.count()); };
  // Packs degrees and minutes into one number: 51.5007 becomes 5130.042. trunc() rounds towards
  // zero, so both parts keep the sign, and -73.6 becomes -7300 - 36 = -7336. With floor(), it
  // would become -7400 + 24 = -7376.
  const auto toNmeaAngle = [](double degrees) {
    const double wholeDegrees = std::trunc(degrees);
    return wholeDegrees * 100 + (degrees - wholeDegrees) * 60;
  };
  nmeaINFO nmeaInfo;
  nmeaInfo.utc = {static_cast<int>(date.year()),
                  static_cast<int>(static_cast<unsigned>(date.month())),
                  static_cast<int>(static_cast<unsigned>(date.day())),
                  toInt(timeOfDay.hours()),
                  toInt(timeOfDay.minutes()),
                  toInt(timeOfDay.seconds()),
                  toInt(timeOfDay.subseconds())};
  nmeaInfo.sig = 4;
  nmeaInfo.fix = 3;
  nmeaInfo.num_all_sats_used = 17;
  nmeaInfo.PDOP = 1.3, nmeaInfo.HDOP = 0.7, nmeaInfo.VDOP = 1.1;
  nmeaInfo.lat = toNmeaAngle(fix.Location.Latitude), nmeaInfo.lon = toNmeaAngle(fix.Location.Longitude);
  nmeaInfo.geoidal_sep = GEOID_HEIGHT;
  nmeaInfo.elv = fix.Location.Altitude - GEOID_HEIGHT;
  nmeaInfo.dev_lat = nmeaInfo.dev_lon = noiseMetres / std::numbers::sqrt2;
  // The spatial deviation combines the horizontal and vertical ones: 0.02 and 0.03 give about
  // 0.036.
  nmeaInfo.dev_xy = noiseMetres, nmeaInfo.dev_elv = noiseMetres * 1.5,
  nmeaInfo.dev_xyz = std::hypot(noiseMetres, noiseMetres * 1.5);
  return nmeaInfo;
}

// Returns null both for an unknown address and for a receiver that is off, so callers report the
// same failure for both. The result points into the vector, which must not be resized while the
// pointer is in use. Addresses are made from names, so of two receivers with the same name, the
// first is found.
SimulatedReceiver* FindReachableReceiver(std::vector<SimulatedReceiver>& receivers, const std::string& address) {
  const auto foundReceiver = std::find_if(receivers.begin(), receivers.end(), [&](const SimulatedReceiver& receiver) {
    return receiver.Address() == address;
  });
  return foundReceiver == receivers.end() || foundReceiver->Model.IsSensorOff() ? nullptr : &*foundReceiver;
}

}  // namespace

// Only queues the text. It is sent by the first Update() at or after the due time.
void SimulatedBluetooth::Respond(double delaySeconds, std::string text) {
  _pendingMessages.push_back({TrueClock().MonotonicSeconds() + delaySeconds, std::move(text)});
}

void SimulatedBluetooth::Initialize(bool, bool) { Respond(0.1, "Initialized"); }
void SimulatedBluetooth::DeInitialize() { Respond(0.2, "DeInitialized"); }

void SimulatedBluetooth::GetPairedDevices() {
  // Without receivers, a placeholder is reported, so that the caller still gets a response.
  if (_receivers.empty()) Respond(0.1, "DiscoveredPeripheral~noAddress~noName");
  for (const SimulatedReceiver& receiver : _receivers)
    Respond(0.1, "DiscoveredPeripheral~" + receiver.Address() + "~" + receiver.Name);
}

// Chooses the receiver now, but it counts as connected only when Update() delivers the success
// message a second later. Until then, DisconnectDevice() can still cancel the attempt.
void SimulatedBluetooth::ConnectToDevice(const std::string& address) {
  constexpr double SECONDS_TO_CONNECT = 1;
  _connectingReceiver = FindReachableReceiver(_receivers, address);
  if (_connectingReceiver)
    Respond(SECONDS_TO_CONNECT, "ConnectionSuccess~" + _connectingReceiver->Name + "~" + address);
  else
    Respond(SECONDS_TO_CONNECT, "ConnectionFailed~The receiver does not answer.");
}

void SimulatedBluetooth::Update() {
  const double now = TrueClock().MonotonicSeconds();
  // Takes the whole queue before the loop, because messages that are not due are appended to it
  // again, and the application may call methods that queue responses while it handles a message.
  // Either would invalidate an iteration over the queue itself.
  for (const Message& message : std::exchange(_pendingMessages, {})) {
    if (message.DueAt > now) {
      _pendingMessages.push_back(message);
      continue;
    }
    if (message.Text.starts_with("ConnectionSuccess")) {
      if (!_connectingReceiver) continue;  // the connection was cancelled before the response
      _connectedReceiver = _connectingReceiver;
      // Measurements from before the connection are dropped, so that the application does not get
      // a burst of old positions.
      _connectedReceiver->Model.SkipArrivedMeasurements();
    }
    Send(message.Text);
  }
  // Runs after the messages, so it also catches a receiver that was switched off during the second
  // in which it was connecting. Then the success and the loss are sent in the same frame.
  if (_connectedReceiver && _connectedReceiver->Model.IsSensorOff()) {
    _connectedReceiver = nullptr;
    Send("ConnectionFailed~The link to the receiver is lost.");
  }
  if (!_connectedReceiver) return;
  for (const Measurement& fix : _connectedReceiver->Model.TakeNewMeasurements())
    for (const std::string& sentence : NmeaSentences(fix, _connectedReceiver->Model))
      Send("NMEABluetoothData~" + sentence);
}

void SimulatedBluetooth::Send(const std::string& text) {
  // Caches the object that receives the messages, because Send() may run in every frame, and the scene may have
  // thousands of objects.
  static Ref<SceneObject> messageReceiverObject;
  // Searches again if the cached object is gone or inactive, for example after a change of scene.
  // If nothing is found, the message is dropped.
  if (!messageReceiverObject || !messageReceiverObject->IsActive())
    messageReceiverObject = FindObject("/BluetoothLEReceiver");
  if (auto* messageReceiver = messageReceiverObject ? messageReceiverObject->Get<IBluetoothMessageReceiver>() : nullptr)
    messageReceiver->OnBluetoothMessage(text);
}

// Calls onDevice in a separate job for each receiver, so callers should not rely on the order.
// Without receivers, nothing is called. The name pattern and the error callback are not used.
void SimulatedAccessory::GetGnssDevicesAsync(
    const std::string&, std::function<void(const std::string& id, const std::string& name)> onDevice, OnError) {
  for (const SimulatedReceiver& receiver : _receivers)
    RunInThreadPool([=, id = receiver.Address(), name = receiver.Name] { onDevice(id, name); });
}

void SimulatedAccessory::StartListenDeviceAsync(
    const std::string& deviceId, std::function<void(const std::string& name, const std::string& address)> onConnected,
    OnError onError, std::function<void(const nmeaINFO& info)> onData) {
  // On failure, this also ends an earlier connection, since the pointer becomes null.
  _connectedReceiver = FindReachableReceiver(_receivers, deviceId);
  _onData = std::move(onData);
  if (!_connectedReceiver) return RunInThreadPool([=] { onError("The receiver does not answer."); });
  _connectedReceiver->Model.SkipArrivedMeasurements();
  RunInThreadPool([=, name = _connectedReceiver->Name] { onConnected(name, deviceId); });
}

void SimulatedAccessory::Update() {
  if (!_connectedReceiver) return;
  std::vector<nmeaINFO> nmeaInfos;
  for (const Measurement& fix : _connectedReceiver->Model.TakeNewMeasurements())
    nmeaInfos.push_back(ToNmeaInfo(fix, _connectedReceiver->Model.NoiseMetres()));
  if (nmeaInfos.empty()) return;
  // One job passes on all records of this frame, which keeps them in order. It has its own copy of
  // the callback, so a later StartListenDeviceAsync() can replace _onData while the job runs.
  RunInThreadPool([onData = _onData, nmeaInfos = std::move(nmeaInfos)] {
    for (const nmeaINFO& nmeaInfo : nmeaInfos) onData(nmeaInfo);
  });
}

// Needs the proxy from Initialize(), and throws std::logic_error without it. The job holds its own
// shared pointer, so the proxy lives until the response has been delivered.
void SimulatedDirectBridge::Respond(Response response) const {
  if (!_providerProxy) throw std::logic_error("The plug-in has not been initialised.");
  RunInThreadPool([proxy = _providerProxy, response = std::move(response)] { response(*proxy); });
}

// Converts a fixed sample position. It uses neither a receiver nor the proxy, so it also works
// before Initialize().
std::string SimulatedDirectBridge::TestMapping() { return ToSolutionJson({GeoCoordinate(45.5, -73.6, 20), {}}, 0.02); }

void SimulatedDirectBridge::GetGnssDevicesAsync(const std::string&) {
  if (_receivers.empty()) Respond([](auto& proxy) { proxy.OnGnssDevicesSuccess("noAddress", "noName"); });
  for (const SimulatedReceiver& receiver : _receivers)
    Respond([id = receiver.Address(), name = receiver.Name](auto& proxy) { proxy.OnGnssDevicesSuccess(id, name); });
}

void SimulatedDirectBridge::StartListenDeviceAsync(const std::string& deviceId) {
  _connectedReceiver = FindReachableReceiver(_receivers, deviceId);
  if (!_connectedReceiver) {
    Respond([](auto& proxy) { proxy.OnStartListenDeviceError("The receiver does not answer."); });
    return;
  }
  _connectedReceiver->Model.SkipArrivedMeasurements();
  Respond(
      [id = deviceId, name = _connectedReceiver->Name](auto& proxy) { proxy.OnStartListenDeviceSuccess(name, id); });
}

void SimulatedDirectBridge::Update() {
  if (!_connectedReceiver) return;
  std::vector<std::string> solutions;
  for (const Measurement& fix : _connectedReceiver->Model.TakeNewMeasurements())
    solutions.push_back(ToSolutionJson(fix, _connectedReceiver->Model.NoiseMetres()));
  if (solutions.empty()) return;
  // All solutions of a frame go into one response, because separate jobs might deliver them out of
  // order.
  Respond([solutions = std::move(solutions)](auto& proxy) {
    for (const std::string& solution : solutions) proxy.OnDataReceivedCallback(solution);
  });
}

}  // namespace plom
