// A solution, which is a position that a receiver has computed, in the JSON format of the direct plug-in.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "Json.h"

namespace plom {

// PositionSolution value-initializes its mode, which picks the enumerator with the value 0. None
// must therefore stay first, or a solution without a mode would look like a computed one.
enum class PositionSolutionModeType { None, Old, ClockOnly, LatLon, LatLonAlt };
PLOM_DESCRIBE_ENUM(PositionSolutionModeType, None, Old, ClockOnly, LatLon, LatLonAlt)

enum class SolutionType { Uncorrected, Unknown, CodeCorrected, CarrierFloat, CarrierFixed };
PLOM_DESCRIBE_ENUM(SolutionType, Uncorrected, Unknown, CodeCorrected, CarrierFloat, CarrierFixed)

enum class EngineType { None, Unknown, RTX, SBAS, RTK };
PLOM_DESCRIBE_ENUM(EngineType, None, Unknown, RTX, SBAS, RTK)

enum class SourceType { None, Unknown, SBAS, Internet };
PLOM_DESCRIBE_ENUM(SourceType, None, Unknown, SBAS, Internet)

enum class FrequencyType { None = 0, L1 = 1, L2 = 2, Unknown = 128 };  // flags, can be combined
// L1 and L2 together have the value 1 | 2 = 3, which has no enumerator of its own. Test the single
// bits, because a comparison with L1 alone fails for that value.
PLOM_DESCRIBE_ENUM(FrequencyType, None, L1, L2, Unknown)

enum class OccupationType { None, Unknown, Static, Kinematic };
PLOM_DESCRIBE_ENUM(OccupationType, None, Unknown, Static, Kinematic)

enum class RTXType { None, CenterPoint, xFill, RangePoint, FieldPoint, ViewPoint, GVBS };
PLOM_DESCRIBE_ENUM(RTXType, None, CenterPoint, xFill, RangePoint, FieldPoint, ViewPoint, GVBS)

enum class NetworkType { None, Local, Regional, Global };
PLOM_DESCRIBE_ENUM(NetworkType, None, Local, Regional, Global)

enum class GNSSType { Invalid, GPS, SBAS, GLONASS, Galileo, QZSS, BeiDou, OmniSTAR };
PLOM_DESCRIBE_ENUM(GNSSType, Invalid, GPS, SBAS, GLONASS, Galileo, QZSS, BeiDou, OmniSTAR)

// Reads the flags from a JSON array of names or numbers. Any other value is read as None. Writing is not supported.
template <>
struct JsonConverter<FrequencyType> {
  static FrequencyType Read(const JsonValue& value);
  // Throws for each value, even for None, so code that writes JSON must not pass a frequency here.
  static void Write(JsonWriter&, FrequencyType) { throw JsonError("frequencies are only read."); }
};

struct WeekTime {
  std::int32_t Week = 0;
  std::int64_t TimeOfWeekMS = 0;
  std::int32_t UTCOffsetSecs = 0;
};
PLOM_DESCRIBE(WeekTime, (Week, "mWeek"), (TimeOfWeekMS, "mTimeOfWeekMS"), (UTCOffsetSecs, "mUtcOffsetSecs"))

struct Position3D {
  // Angles in degrees must be converted before they are stored here: 50 degrees are about 0.8727.
  double Latitude = 0;         // radians
  double Longitude = 0;        // radians
  double Altitude = 0;         // metres
  // Check this before heights are compared or combined, because the same point has a different
  // height above each surface. A default position counts as above the geoid.
  bool AltitudeIsHAE = false;  // true: above the ellipsoid, false: above the geoid
};
PLOM_DESCRIBE(Position3D, (Latitude, "mLatitude"), (Longitude, "mLongitude"), (Altitude, "mAltitude"),
              (AltitudeIsHAE, "mAltitudeIsHAE"))

struct Axis2D {
  double Horizontal = 0;
  double Vertical = 0;
};
PLOM_DESCRIBE(Axis2D, (Horizontal, "mHorizontal"), (Vertical, "mVertical"))

struct Axis3D {
  double North = 0;
  double East = 0;
  double Up = 0;
};
// Up has the key "mVertical", not "mUp", so the keys cannot be derived from the member names.
PLOM_DESCRIBE(Axis3D, (North, "mNorth"), (East, "mEast"), (Up, "mVertical"))

struct SolutionHeading {
  double Locked = 0;
  double Unlocked = 0;
};
PLOM_DESCRIBE(SolutionHeading, (Locked, "mLocked"), (Unlocked, "mUnlocked"))

struct DOPInfo {
  double PDOP = 0;
  double HDOP = 0;
  double VDOP = 0;
  double TDOP = 0;
};
PLOM_DESCRIBE(DOPInfo, (PDOP, "mPDOP"), (HDOP, "mHDOP"), (VDOP, "mVDOP"), (TDOP, "mTDOP"))

struct Augmentation {
  // The value 0 is Uncorrected here, not Unknown, so an untouched augmentation looks like an
  // uncorrected solution. The other members start as None.
  SolutionType Solution{};
  EngineType Engine{};
  SourceType Source{};
  OccupationType Occupation{};
  FrequencyType Frequency{};
  RTXType RTX{};
  NetworkType Network{};
};
PLOM_DESCRIBE(Augmentation, (Solution, "mSolutionType"), (Engine, "mEngineType"), (Source, "mSourceType"),
              (Occupation, "mOccupationType"), (Frequency, "mFrequencyTypes"), (RTX, "mRTXType"),
              (Network, "mNetworkType"))

struct SVID {
  std::uint8_t PRN = 0;
  GNSSType System{};
};
PLOM_DESCRIBE(SVID, (PRN, "mPRN"), (System, "mSystem"))

struct PositionSolution {
  // Empty means that there is no time, which differs from a time of zeros. The type needs its
  // namespace, because the member has the same name and would hide it.
  std::optional<plom::WeekTime> WeekTime;
  PositionSolutionModeType SolutionMode{};
  // Starts at latitude 0 and longitude 0, which is also a real place. Look at SolutionMode, too,
  // before using it.
  Position3D Position;
  Axis2D Velocity2D;
  Axis3D Velocity3D;
  SolutionHeading Heading;
  // Test for 0 before using these as numbers, or an unknown accuracy would look like a perfect
  // one.
  Axis2D CEA;  // accuracy of the position in metres; 0 if unknown
  plom::DOPInfo DOPInfo;
  plom::Augmentation Augmentation;
  std::vector<SVID> Satellites;
};
PLOM_DESCRIBE(PositionSolution, (WeekTime, "mWeekTime"), (SolutionMode, "mModeType"), (Position, "mPosition"),
              (Velocity2D, "mVelocity2D"), (Velocity3D, "mVelocity3D"), (Heading, "mHeading"), (CEA, "mCEA"),
              (DOPInfo, "mDOPInfo"), (Augmentation, "mAugmentation"), (Satellites, "mSatellites"))

}  // namespace plom
