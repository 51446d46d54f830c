// Signs users in, and creates access tokens for the services and for the relay of GNSS receivers.
#include "DemoService.h"
#include "Identity.h"

namespace plom {
namespace {

constexpr double TOKEN_LIFETIME_SECONDS = 3600;

// The role of an identity, with the prefix of its refresh tokens. Refresh tokens never expire, and stay valid after a
// restart of the server. To renew an access token, guests also need the current token of their shared link.
struct Role {
  const char* Name;
  std::string_view RefreshTokenPrefix;
  bool IsGuest = false;
};
constexpr Role DEVICE_ROLE{"Device", "refresh-"};
constexpr Role SUPER_DEVICE_ROLE{"SuperDevice", "super-refresh-"};
constexpr Role GUEST_ROLE{"Device", "guest-refresh-", true};

struct SignInBody {
  std::string Token;
  std::string SharedLinkData;
};
PLOM_DESCRIBE(SignInBody, Token, SharedLinkData)

class IdentityService : public DemoService {
 public:
  explicit IdentityService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("POST", "/api/identity/signindevice", Session, &IdentityService::SignIn);
    AddRoute("POST", "/api/identity/signinsuperdevice", Session, &IdentityService::SignInSuperDevice);
    AddRoute("POST", "/api/identity/signinsuperdevicebydeviceid", Session, &IdentityService::SignInByDevice);
    AddRoute("POST", "/api/identity/signinsharedlink", Session, &IdentityService::SignInBySharedLink);
    AddRoute("POST", "/api/identity/refreshaccesstoken", Session, &IdentityService::RefreshToken);
    AddRoute("POST", "/api/gnssbridgeaccess/create", Identity, &IdentityService::CreateRelayToken);
  }

 private:
  ServiceResponse CreateIdentityResponse(const DemoSite::Identity& identity, const Role& role) {
    IdentityViewModel response;
    response.AccessToken = Guid::New().Text();
    response.RefreshToken = std::string(role.RefreshTokenPrefix) + identity.Token;
    response.TokenType = "bearer";
    response.ExpiresIn = TOKEN_LIFETIME_SECONDS;
    response.Issued = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
    response.Expires = AddSeconds(response.Issued, TOKEN_LIFETIME_SECONDS);
    response.IdentityId = GuidOf(identity.Token).Text();
    response.Roles = {role.Name};
    for (const auto& [company, team] : identity.Teams) {
      if (response.CompaniesSlugs.empty() || response.CompaniesSlugs.back() != company)
        response.CompaniesSlugs.push_back(company);
      if (team.empty()) continue;
      auto& teams = response.TeamSlugsPerCompany;
      if (teams.empty() || teams.back().first != company) teams.emplace_back(company, std::vector<std::string>());
      teams.back().second.push_back(team);
    }
    if (role.IsGuest) response.SharedLinkToken = SharedLinkTokenOf(identity);
    AccessTokens.emplace(response.AccessToken, &identity);
    return JsonResponse(response);
  }

  std::string SharedLinkTokenOf(const DemoSite::Identity& identity) const {
    return "link-" + identity.Token + std::string(static_cast<std::size_t>(SharedLinkExpiryCount), '+');
  }

  const DemoSite::Identity& IdentityOf(const std::string& token) const {
    for (const DemoSite::Identity& identity : Site.Identities)
      if (identity.Token == token) return identity;
    throw HttpError{403, "The sign-in token is not valid."};
  }

  ServiceResponse SignIn(const Call& call) {
    return CreateIdentityResponse(IdentityOf(ParseBody<SignInBody>(call.Body()).Token), DEVICE_ROLE);
  }
  ServiceResponse SignInSuperDevice(const Call& call) {
    return CreateIdentityResponse(IdentityOf(ParseBody<SignInBody>(call.Body()).Token), SUPER_DEVICE_ROLE);
  }
  ServiceResponse SignInByDevice(const Call&) { return CreateIdentityResponse(Site.Identities.front(), DEVICE_ROLE); }
  ServiceResponse SignInBySharedLink(const Call& call) {
    return CreateIdentityResponse(IdentityOf(ParseBody<SignInBody>(call.Body()).SharedLinkData), GUEST_ROLE);
  }
  ServiceResponse RefreshToken(const Call& call) {
    const std::string refreshToken = ParseBody<ValueViewModel<std::string>>(call.Body()).Data;
    for (const Role& role : {DEVICE_ROLE, SUPER_DEVICE_ROLE, GUEST_ROLE}) {
      if (!refreshToken.starts_with(role.RefreshTokenPrefix)) continue;
      const DemoSite::Identity& identity = IdentityOf(refreshToken.substr(role.RefreshTokenPrefix.size()));
      if (role.IsGuest && call.Header("x-shared-link-token") != SharedLinkTokenOf(identity))
        throw HttpError{403, "The shared link has ended."};
      return CreateIdentityResponse(identity, role);
    }
    throw HttpError{403, "The refresh token is not valid."};
  }
  ServiceResponse CreateRelayToken(const Call&) {
    return JsonResponse(ValueViewModel<std::string>{Guid::New().Text()});
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeIdentityService(DemoOrganisation& organisation) {
  return std::make_unique<IdentityService>(organisation);
}

}  // namespace plom
