/*
 * Turns conference data into readable texts. The overload for the whole conference state uses the
 * other helpers: vectors and quaternions go through TextOf, lists through JoinDescriptions, and
 * the placemark and the cube through their own ToText overloads. An optional part that is absent
 * leaves an empty text after its label, so the labels keep their order.
 */
#include "IConferenceManager.h"

#include "Text.h"

namespace plom {
namespace {

// Keeps one digit after the point: 0.5, 2 and 10 become "(0.5, 2.0, 10.0)".
std::string TextOf(const Vector3& v) { return Format("({0:F1}, {1:F1}, {2:F1})", v.x, v.y, v.z); }
std::string TextOf(const Quaternion& q) { return Format("({0:F1}, {1:F1}, {2:F1}, {3:F1})", q.x, q.y, q.z, q.w); }

// Puts a slash between the descriptions, so two participants give one text with a single slash
// added between them.
template <class T, class Describe>
std::string JoinDescriptions(const std::vector<T>& entries, Describe describe) {
  std::vector<std::string> texts;
  for (const T& entry : entries) texts.emplace_back(describe(entry));
  return Join(texts, "/");
}

}  // namespace

// The parts appear in the reverse order of the struct's fields: company first, the placemark's own
// Id last.
std::string ToText(const PlacemarkIdDto& placemark) {
  return Format("{0}/{1}/{2}", placemark.CompanyId, placemark.DataSourceId, placemark.Id);
}

std::string ToText(const ParticipantDto& participant) {
  return Format("Participant with Id {0} and Name {1}", participant.Id, participant.Name);
}

std::string ToText(const Cube3DInitialStateDto& state) {
  return Format("Initial state of the 3d cube: IsEanbled {0}, InitialPosition {1}, InitialZoom {2}", state.IsEnabled,
                state.InitialPosition, state.InitalInitialZoom);
}

std::string ToText(const ConferenceStateDto& state) {
  const auto describeParticipant = [](const ParticipantDto& participant) {
    // Separates the values by vertical bars, because JoinDescriptions already uses the slash
    // between participants.
    return Format("{0}({1}|{2}|{3}|{4})", participant.Name, participant.GeoCoordinate, participant.Azimuth,
                  TextOf(participant.ConferenceRelatedPosition), TextOf(participant.ConferenceRelatedRotation));
  };
  // Each Format call numbers its placeholders from 0 again, so a new field needs its placeholder
  // and its argument in the same call.
  return Format("ConferenceName {0}, MapGeoCoordinates {1}, RoomId {2}, CreatorUserId {3}, ", state.ConferenceName,
                state.MapGeoPosition, state.RoomId, state.CreatorUserId) +
         Format("CreatorUserName {0}, Participants {1}, ", state.CreatorUserName,
                JoinDescriptions(state.Participants, describeParticipant)) +
         Format(
             "CreatorWifiPointMacAddress {0}, CreatorWifiPointName {1}, MapPosition {2}, MapRotation {3}, "
             "MapScale {4},",
             state.CreatorWifiPointMacAddress, state.CreatorWifiPointName, TextOf(state.MapLocalPosition),
             TextOf(state.MapLocalRotation), TextOf(state.MapLocalScale)) +
         Format("SelectedPlacemark {0}, ", state.SelectedPlacemark ? ToText(*state.SelectedPlacemark) : "") +
         Format("EnabledMapOptions {0}, MapZoomMeters {1},",
                JoinDescriptions(state.EnabledMapOptions, [](MapLayerDto layer) { return std::string(ToText(layer)); }),
                state.MapZoomMeters) +
         Format("Cube3DGeoCoordinates {0}, Cube3DZoomMeters {1}, Cube3DInitialState {2}.", state.Cube3DGeoCoordinates,
                state.Cube3DZoom, state.Cube3DInitialState ? ToText(*state.Cube3DInitialState) : "");
}

}  // namespace plom
