// Creates the services for sign-in and companies.
#pragma once

#include "SceneObject.h"

namespace plom {

// Adds IdentityManager, CompaniesManager, CompanyLogoProvider, DeepLinkReceiver, QrCodeDetector and LocalAuthentication
// to this object. Needs the phone, the settings and the scene's ExecutionContext.
void BuildSession(SceneObject& root);

}  // namespace plom
