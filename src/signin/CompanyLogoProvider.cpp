#include "CompanyLogoProvider.h"

namespace plom {

CompanyLogoProvider::CompanyLogoProvider(const std::string& backendServerUrl, SessionPtr session)
    : _mediaApiClient(backendServerUrl, std::move(session)) {}

RoutineOf<TexturePtr> CompanyLogoProvider::GetCompanyLogo(const std::string& companySlug, const std::string& teamSlug,
                                                          const std::string& teamLogoUrl, int logoSizePixels) {
  return FetchLogo(this, Format("{0}_{1}_{2}", companySlug, teamSlug, logoSizePixels), teamLogoUrl, logoSizePixels);
}

RoutineOf<TexturePtr> CompanyLogoProvider::FetchLogo(CompanyLogoProvider* logoProvider, std::string key,
                                                     std::string url, int sizePixels) {
  if (!logoProvider->_iconsCache.contains(key)) {
    const auto thumbnailTask = AsTask(logoProvider->_mediaApiClient.GetThumbnailImage(url, sizePixels));
    co_yield thumbnailTask.Run();
    logoProvider->_iconsCache[key] = Texture::Decode(thumbnailTask.Result());
  }
  co_yield logoProvider->_iconsCache[key];
}

}  // namespace plom
