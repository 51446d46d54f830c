// The interfaces through which the application uses the phone. They are set at start. On a desktop, the simulator
// implements them. A real phone needs an implementation of its own. All methods and callbacks run on the main thread,
// unless a comment says otherwise.
#pragma once

#include <memory>

namespace plom {

class IArSession;
class ICameraImage;
class IMicrophone;
class ISpeaker;
class IVideoRecorder;
class IPermissions;
class IDeviceCredential;
class IKeyStore;
class IDeepLinks;
class ISystem;
class IScreen;
class ITouches;

struct Phone {
  std::shared_ptr<IArSession> Ar;
  std::shared_ptr<ICameraImage> CameraImage;
  std::shared_ptr<IMicrophone> Microphone;
  std::shared_ptr<ISpeaker> Speaker;
  std::shared_ptr<IVideoRecorder> VideoRecorder;
  std::shared_ptr<IPermissions> Permissions;
  std::shared_ptr<IDeviceCredential> DeviceCredential;
  std::shared_ptr<IKeyStore> KeyStore;
  std::shared_ptr<IDeepLinks> DeepLinks;
  std::shared_ptr<ISystem> System;
  std::shared_ptr<IScreen> Screen;
  std::shared_ptr<ITouches> Touches;
};

// Returns the phone that was set at start. Throws std::logic_error before that.
Phone& CurrentPhone();
void SetCurrentPhone(Phone phone);

}  // namespace plom
