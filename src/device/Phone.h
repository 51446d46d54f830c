// The phone as the application sees it: one record of interfaces, given at start. A desktop simulates them; a phone's
// own back end would be a second implementation. Everything here is called and calls back on the main thread unless
// said.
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
  std::shared_ptr<IDeviceCredential> Credential;
  std::shared_ptr<IKeyStore> KeyStore;
  std::shared_ptr<IDeepLinks> DeepLinks;
  std::shared_ptr<ISystem> System;
  std::shared_ptr<IScreen> Screen;
  std::shared_ptr<ITouches> Touches;
};

// The phone that was given at start; std::logic_error before.
Phone& CurrentPhone();
void SetCurrentPhone(Phone phone);

}  // namespace plom
