// Between places on the Earth and in the scene, as new and moved objects need them, and which fix is good enough.
#pragma once

#include "IArPlaneDetector.h"
#include "IGnssManager.h"
#include "PlacemarkCreationDto.h"

namespace plom {

struct DataCollectionUtils {
  static constexpr double ALTITUDE_TOLERANCE = 0.0001;  // metres; nearer to 0 is 0
  static constexpr float DEFAULT_MIN_ACCURACY = 0.35f;  // metres, where the company has no limit of its own
  static constexpr double MAX_FIX_AGE = 3;              // seconds

  // The newest fix, brought to where the antenna is now by the way that tracking has seen since; an invalid one when it
  // is too old for that.
  static GnssData ReadGnss(IGnssManager& gnssManager);
  // What the receiver is held to: the foot of its pole. Without one that is below the phone, whose place the scene
  // knows more steadily as long as somebody vouches for it. It has an altitude if the fix has one.
  static GeoCoordinate MeasuredPlace(const GnssData& fix, double poleHeight, bool isOnPole);
  static bool IsGnssDataValid(const GnssData& gnssData);          // and exact enough
  static bool CanPlaceAtFix(const GnssData& fix, GnssMode mode);  // and a receiver's
  // False on a pole if tracking has been interrupted since the fix: the pole may stand elsewhere now. Without a pole
  // the scene knows the user's place, unless it has yet to be corrected.
  static bool IsWayKnownSince(const GnssData& fix, bool isOnPole);
  static void WarnOfPoorFix(const GnssData& fix);  // a good one may go unused, as by its user's choice

  static GeoCoordinate GetCoordinates(const Vector3& worldPosition);  // without altitude
  static Vector3 GetUserPosition();                                   // on the ground below the camera

  // What a thing can be placed on: the ground's grid, and the level planes that the phone has found.
  static void ShowPlacementSurfaces(const Ref<IArPlaneDetector>& planes, bool isShown);

  // Attributes and their captions belong together by their order; where some are missing or lie elsewhere, by the
  // attribute's name, which is shown where there is no caption. A record without any shows no attributes.
  static std::vector<AttributeFieldViewModel> GetAttributeFields(
      const PlacemarkFullDataViewModel& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos);

  // The height at which something new was placed, as its record will count it, like the example's.
  static double ToRecordedHeight(const NewPosition& placed, const PlacemarkDataViewModel& example);
};

}  // namespace plom
