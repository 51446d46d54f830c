#include "CompanyLogoProvider.h"

namespace plom {

CompanyLogoProvider::CompanyLogoProvider(const std::string& backendServerUrl, SessionPtr session)
    : _mediaApiClient(backendServerUrl, std::move(session)) {}

RoutineOf<TexturePtr> CompanyLogoProvider::GetCompanyLogo(const std::string& companySlug, const std::string& teamSlug,
                                                          const std::string& teamLogoUrl, int logoSizePixels) {
  return FetchLogo(this, Format("{0}_{1}_{2}", companySlug, teamSlug, logoSizePixels), teamLogoUrl, logoSizePixels);
}

RoutineOf<TexturePtr> CompanyLogoProvider::FetchLogo(CompanyLogoProvider* provider, std::string key, std::string url,
                                                     int sizePixels) {
  if (!provider->_iconsCache.contains(key)) {
    const auto thumbnailTask = AsTask(provider->_mediaApiClient.GetThumbnailImage(url, sizePixels));
    co_yield thumbnailTask.Run();
    provider->_iconsCache[key] = Texture::Decode(thumbnailTask.Result());
  }
  co_yield provider->_iconsCache[key];
}

}  // namespace plom
