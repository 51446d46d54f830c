// Conferences, in which several users see the same map or the same 3D cube. There is no conference service yet, so
// ConferenceManagerStub does nothing.
#pragma once

#include "Company.h"
#include "Component.h"
#include "GeoCoordinate.h"
#include "Guid.h"
#include "Placement.h"

namespace plom {

// Identifies a placemark for all users.
struct PlacemarkIdDto {
  std::string Id;
  Guid DataSourceId;
  Guid CompanyId;
};
// The text contains all three Ids, because the struct uses them together to identify a placemark.
std::string ToText(const PlacemarkIdDto& placemark);

struct ParticipantDto {
  std::string Id;
  std::int64_t ConferenceId = 0;
  std::string Name;
  plom::GeoCoordinate GeoCoordinate;
  double Azimuth = 0;  // degrees
  Vector3 ConferenceRelatedPosition{0};
  Quaternion ConferenceRelatedRotation{1, 0, 0, 0};
};
std::string ToText(const ParticipantDto& participant);

struct Cube3DInitialStateDto {
  bool IsEnabled = false;
  GeoCoordinate InitialPosition;
  float InitalInitialZoom = 1;
};
std::string ToText(const Cube3DInitialStateDto& state);

// The numbers are set explicitly and leave out 2. Keep them when reordering the list; a layer
// appended without a number would get 6.
enum class MapLayerDto { Placemarks = 0, OSMBuildings = 1, ArcGisImagery = 3, Landscape = 4, BingImagery = 5 };
// Repeats the enumerators by name, so a change to the enum needs the same change here.
PLOM_DESCRIBE_ENUM(MapLayerDto, Placemarks, OSMBuildings, ArcGisImagery, Landscape, BingImagery)

struct ConferenceStateDto {
  std::string ConferenceName;
  GeoCoordinate MapGeoPosition;
  // Is nullopt if no placemark is selected; ToText then writes an empty text after the label.
  std::optional<PlacemarkIdDto> SelectedPlacemark;
  std::vector<MapLayerDto> EnabledMapOptions;
  float MapZoomMeters = 0;
  std::int64_t RoomId = 0;
  std::string CreatorUserId;
  std::string CreatorUserName;
  std::vector<ParticipantDto> Participants;
  std::string CreatorWifiPointMacAddress;
  std::string CreatorWifiPointName;
  // The rotation has three components here, unlike the quaternion of a participant. The scale
  // starts at 0 and not at 1, so it has to be filled in before it is applied to a map.
  Vector3 MapLocalPosition{0}, MapLocalRotation{0}, MapLocalScale{0};
  GeoCoordinate Cube3DGeoCoordinates;
  float Cube3DZoom = 0;
  // Optional in its own right: Cube3DGeoCoordinates and Cube3DZoom have values even if this is
  // nullopt.
  std::optional<Cube3DInitialStateDto> Cube3DInitialState;
};
std::string ToText(const ConferenceStateDto& state);

// Each event has a Notify method as its counterpart, for example OnMap3DZoomSet and
// NotifyAboutNewMapZoom. Only the map options have a Notify method without an event. An
// implementation has to raise the events itself, since the interface only declares them.
class IConferenceManager {
 public:
  virtual ~IConferenceManager() = default;

  // Some events pass references, so a listener should copy what it wants to keep after the call.
  Event<const PlacemarkIdDto&> OnPlacemarkSelected;
  Event<> OnPlacemarkDeselected;
  Event<const Cube3DInitialStateDto&> OnCube3DEnabled;
  Event<> OnCube3DDisabled;
  Event<float> OnMap3DZoomSet;
  Event<const GeoCoordinate&> OnMap3DPositionSet;
  Event<float> OnCube3DZoomSet;
  Event<const GeoCoordinate&> OnCube3DPositionSet;

  virtual bool IsConferenceOnline() const = 0;
  virtual bool IsUserInConference() const = 0;
  virtual std::string GetStatus() const = 0;
  // Both state queries can return nullopt, so callers must check the result before they read it.
  virtual std::optional<ConferenceStateDto> GetCurrentConferenceStateInfo() const = 0;
  virtual std::optional<ConferenceStateDto> GetOnlineConferenceStateInfo() const = 0;
  virtual Ref<SceneObject> GetConferenceCentralPoint() const = 0;  // may be null

  // Returns nothing to wait for, unlike the methods below that return a Routine.
  virtual void StartServerAsync(const CompanyViewModel& company) = 0;
  // If an implementation is a coroutine, its reference parameters aren't copied into it. The map,
  // the placeholder, the options and the other arguments must therefore live until the routine has
  // ended, so don't pass temporaries.
  virtual Routine StartConference(const GeoCoordinate& startGeoPosition, float zoomMeters,
                                  const std::vector<MapLayerDto>& enabledMapOptions, SceneObject& map,
                                  SceneObject& anchorPlaceholder,
                                  const std::optional<PlacemarkIdDto>& selectedPlacemark) = 0;
  virtual Routine JoinConference(SceneObject& map, SceneObject& anchorPlaceholder) = 0;
  virtual Routine LeaveConference() = 0;
  // For callers that can't run or wait for a Routine; LeaveConference() returns one instead.
  virtual void LeaveConferenceAsync() = 0;

  virtual void NotifyThatPlacemarkIsSelected(const PlacemarkIdDto& placemarkIdDto) = 0;
  virtual void NotifyThatPlacemarkDeselected() = 0;
  virtual void NotifyAboutNewMapZoom(float mapZoomMeters) = 0;
  virtual void NotifyAboutNewMapPosition(const GeoCoordinate& mapCoordinates) = 0;
  virtual void NotifyAboutNewMapOptions(const std::vector<MapLayerDto>& enabledMapOptions) = 0;
  virtual void NotifyAboutNew3DCubePosition(const GeoCoordinate& cube3DCoordinates) = 0;
  virtual void NotifyAboutNew3DCubeZoom(float cubeZoom) = 0;
  // Takes the position and the zoom separately, whereas OnCube3DEnabled delivers them in one
  // Cube3DInitialStateDto.
  virtual void NotifyThat3DCubeEnabled(const GeoCoordinate& position, float zoom) = 0;
  virtual void NotifyThat3DCubeDisabled() = 0;
};

// Answers its queries with false, an empty text, null or nullopt, so callers behave as they do
// without a conference. It raises none of the events, so listeners registered here aren't called.
// As a Component, it can be attached to an object of the scene.
class ConferenceManagerStub : public Component, public IConferenceManager {
 public:
  bool IsConferenceOnline() const override { return false; }
  bool IsUserInConference() const override { return false; }
  std::string GetStatus() const override { return {}; }
  std::optional<ConferenceStateDto> GetCurrentConferenceStateInfo() const override { return {}; }
  std::optional<ConferenceStateDto> GetOnlineConferenceStateInfo() const override { return {}; }
  Ref<SceneObject> GetConferenceCentralPoint() const override { return {}; }
  void StartServerAsync(const CompanyViewModel&) override {}
  Routine StartConference(const GeoCoordinate&, float, const std::vector<MapLayerDto>&, SceneObject&, SceneObject&,
                          const std::optional<PlacemarkIdDto>&) override {
    return DoNothing();
  }
  Routine JoinConference(SceneObject&, SceneObject&) override { return DoNothing(); }
  Routine LeaveConference() override { return DoNothing(); }
  void LeaveConferenceAsync() override {}
  void NotifyThatPlacemarkIsSelected(const PlacemarkIdDto&) override {}
  void NotifyThatPlacemarkDeselected() override {}
  void NotifyAboutNewMapZoom(float) override {}
  void NotifyAboutNewMapPosition(const GeoCoordinate&) override {}
  void NotifyAboutNewMapOptions(const std::vector<MapLayerDto>&) override {}
  void NotifyAboutNew3DCubePosition(const GeoCoordinate&) override {}
  void NotifyAboutNew3DCubeZoom(float) override {}
  void NotifyThat3DCubeEnabled(const GeoCoordinate&, float) override {}
  void NotifyThat3DCubeDisabled() override {}

 private:
  // The single co_yield makes this function a coroutine, so callers get a real Routine that they
  // can run like any other. It ends after one frame, so code that waits for it goes on.
  static Routine DoNothing() { co_yield NextFrame{}; }
};

}  // namespace plom
