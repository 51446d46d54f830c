// The services of the signed-in session.
#pragma once

#include "SceneObject.h"

namespace plom {

// IdentityManager, CompaniesManager, CompanyLogoProvider, DeepLinkReceiver, QrCodeDetector and LocalAuthentication, one
// of each on this object. Needs the phone, the settings and the scene's ExecutionContext.
void BuildSession(SceneObject& root);

}  // namespace plom
