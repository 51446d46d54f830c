/*
 * Builds the parts of one phone and hands them to the application. The walk and the permissions
 * are shared: tracking and the camera image get the same objects, so both follow one movement and
 * one set of permission answers. Install() registers the parts, and Update() then moves input and
 * tracking on by one frame.
 */
#include "SimulatedPhone.h"

#include "Mp4Recorder.h"
#include "Phone.h"
#include "SimulatedSound.h"

namespace plom {

// Members are initialised in the order of their declaration in the header, not in the order of
// this list. Walk and Permissions must stay declared before Ar, and Ar before CameraFeed, or they
// would be passed on before they are set.
SimulatedPhone::SimulatedPhone(const Scenario& scenario, const std::filesystem::path& dataFolder, std::string startLink,
                               bool hasDisplay)
    : SiteScenario(scenario),
      Time(std::make_shared<PhoneClock>()),
      Walk(std::make_shared<SimulatedWalk>(scenario)),
      Permissions(std::make_shared<SimulatedPermissions>()),
      Credential(std::make_shared<SimulatedCredential>()),
      System(std::make_shared<SimulatedSystem>(dataFolder, hasDisplay)),
      DeepLinks(std::make_shared<SimulatedLinks>(std::move(startLink))),
      Screen(std::make_shared<SimulatedScreen>(scenario)),
      Touches(std::make_shared<SimulatedTouches>()),
      Ar(std::make_shared<SimulatedAr>(Walk, Permissions, scenario)),
      CameraFeed(std::make_shared<Street>(Walk, Ar, Permissions)) {}

void SimulatedPhone::Install(bool hasSpeaker) {
  SetCurrentClock(Time);
  SetCurrentPhone({.Ar = Ar,
                   .CameraImage = CameraFeed,
                   .Microphone = std::make_shared<SimulatedMicrophone>(Permissions),
                   .Speaker = std::make_shared<SimulatedSpeaker>(hasSpeaker),
                   .VideoRecorder = std::make_shared<Mp4Recorder>(),
                   .Permissions = Permissions,
                   .DeviceCredential = Credential,
                   .KeyStore = std::make_shared<FileKeyStore>(System->DataFolder() / "keys"),
                   .DeepLinks = DeepLinks,
                   .System = System,
                   .Screen = Screen,
                   .Touches = Touches});
}

void SimulatedPhone::Update() {
  Touches->BeginFrame();
  Ar->Update();
  for (const auto& updateSensor : SensorUpdates) updateSensor();
}

}  // namespace plom
