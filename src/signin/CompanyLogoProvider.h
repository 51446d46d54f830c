// Loads the logos of teams, and caches them.
#pragma once

#include "Component.h"
#include "MediaApiClient.h"
#include "Texture.h"

namespace plom {

class CompanyLogoProvider : public Component {
 public:
  CompanyLogoProvider(const std::string& backendServerUrl, SessionPtr session);

  RoutineOf<TexturePtr> GetCompanyLogo(const std::string& companySlug, const std::string& teamSlug,
                                       const std::string& teamLogoUrl, int logoSizePixels);

 private:
  static RoutineOf<TexturePtr> FetchLogo(CompanyLogoProvider* logoProvider, std::string key, std::string url,
                                         int sizePixels);

  MediaApiClient _mediaApiClient;
  std::map<std::string, TexturePtr> _iconsCache;
};

}  // namespace plom
