// Helper functions for placing objects: they check fixes, convert positions and heights, and list a form's fields.
#pragma once

#include "IArPlaneDetector.h"
#include "IGnssManager.h"
#include "PlacemarkCreationDto.h"

namespace plom {

struct DataCollectionUtils {
  static constexpr double ALTITUDE_TOLERANCE = 0.0001;  // metres; smaller altitudes count as 0
  static constexpr float DEFAULT_MIN_ACCURACY = 0.35f;  // metres; for companies without a limit of their own
  static constexpr double MAX_FIX_AGE = 3;              // seconds

  // Returns the newest fix with the antenna's current position: adds the phone's movement since the fix. The result is
  // invalid if the fix is invalid or older than MAX_FIX_AGE, or if the receiver was left behind.
  static GnssData ReadGnss(IGnssManager& gnssManager);
  // Returns the point on the ground that a fix measures. The result has an altitude only if the fix has one.
  // - With a pole, this is the foot of the pole.
  // - Without a pole, this is the point below the phone. Its latitude and longitude come from the scene if the user's
  //   position in the scene is reliable, because that is steadier than a fix.
  static GeoCoordinate GroundLocationOfFix(const GnssData& fix, double poleHeight, bool isReceiverOnPole);
  static bool IsGnssDataValid(const GnssData& gnssData);  // true if the fix is valid and accurate enough
  static bool IsUserPositionMeasured();  // true if an accurate external receiver measures the user's position
  static bool CanPlaceAtFix(const GnssData& fix, GnssMode mode);  // true for an accurate fix in the mode ExternalOnly
  static void WarnIfPoorFix(const GnssData& fix);  // shows a warning if the fix is invalid or not accurate enough

  static GeoCoordinate GetCoordinates(const Vector3& worldPosition);  // the result has no altitude
  static Vector3 GetUserPosition();                                   // on the ground below the camera

  // Shows or hides the surfaces on which objects can be placed: the ground's grid, and the horizontal planes that the
  // phone has detected.
  static void SetPlacementSurfacesVisible(const Ref<IArPlaneDetector>& planes, bool isShown);

  // Returns a form's field for each attribute. Matches attributes and captions by their order. If their numbers differ,
  // or if a caption is the key of another attribute, matches them by key. An attribute without a caption shows its key.
  // Returns no fields if the record has no captions.
  static std::vector<AttributeFieldViewModel> GetAttributeFields(
      const PlacemarkFullDataViewModel& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos);

  // Converts the altitude of a new object to the height that its record stores. The altitude is in metres above the
  // ellipsoid, or 0 on the ground. The template's record defines how heights are stored.
  static double ToRecordedHeight(const NewPosition& placedPosition, const PlacemarkDataViewModel& templateRecord);
};

}  // namespace plom
