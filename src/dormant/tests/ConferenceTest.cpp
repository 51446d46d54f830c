// Tests the log text of a conference.
#include <gtest/gtest.h>

#include "IConferenceManager.h"

namespace plom {

// Compares only fragments of the text, so fields between them may change without breaking the
// test.
TEST(ConferenceTest, LogTextDescribesConference) {
  ConferenceStateDto state{.ConferenceName = "Site",
                           .EnabledMapOptions = {MapLayerDto::Placemarks, MapLayerDto::Landscape}};
  state.Participants = {{.Id = "1", .Name = "Ann", .Azimuth = 90}, {.Id = "2", .Name = "Bob"}};
  EXPECT_EQ(ToText(state.Participants[0]), "Participant with Id 1 and Name Ann");
  const std::string text = ToText(state);
  EXPECT_TRUE(text.starts_with("ConferenceName Site, MapGeoCoordinates ")) << text;
  // Ann has no position or rotation, so zeros and the identity rotation appear after her azimuth.
  // The slash separates her from Bob.
  EXPECT_NE(text.find("|90|(0.0, 0.0, 0.0)|(0.0, 0.0, 0.0, 1.0))/Bob("), std::string::npos) << text;
  EXPECT_NE(text.find("SelectedPlacemark , EnabledMapOptions Placemarks/Landscape, "), std::string::npos) << text;
  state.SelectedPlacemark = {.Id = "water-1"};
  // The selected placemark's id now stands before the comma, after a slash.
  EXPECT_NE(ToText(state).find("/water-1, EnabledMapOptions"), std::string::npos);
}

}  // namespace plom
