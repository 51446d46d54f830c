// Signs users in, and creates access tokens for the services and for the relay of GNSS receivers.
#include "DemoService.h"
#include "Identity.h"

namespace plom {
namespace {

// Used for both ExpiresIn and Expires, so that the two agree.
constexpr double TOKEN_LIFETIME_SECONDS = 3600;

// The role of an identity, with the prefix of its refresh tokens. Refresh tokens never expire, and stay valid after a
// restart of the server. To renew an access token, guests also need the current token of their shared link.
struct Role {
  const char* Name;
  // RefreshToken recognises the role by this text alone. No prefix may be the beginning of
  // another, or the order of the roles there would matter.
  std::string_view RefreshTokenPrefix;
  bool IsGuest = false;
};
constexpr Role DEVICE_ROLE{"Device", "refresh-"};
constexpr Role SUPER_DEVICE_ROLE{"SuperDevice", "super-refresh-"};
// Guests have the same role name as devices. Only the prefix and IsGuest tell them apart.
constexpr Role GUEST_ROLE{"Device", "guest-refresh-", true};

// One body type for all sign-ins that read a body. Shared links use SharedLinkData, the others
// Token.
struct SignInBody {
  std::string Token;
  std::string SharedLinkData;
};
PLOM_DESCRIBE(SignInBody, Token, SharedLinkData)

class IdentityService : public DemoService {
 public:
  explicit IdentityService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    // Signing in and renewing need only a session, because callers obtain their identity through
    // them. The relay token is for callers who already have one.
    AddRoute("POST", "/api/identity/signindevice", Session, &IdentityService::SignIn);
    AddRoute("POST", "/api/identity/signinsuperdevice", Session, &IdentityService::SignInSuperDevice);
    AddRoute("POST", "/api/identity/signinsuperdevicebydeviceid", Session, &IdentityService::SignInByDeviceId);
    AddRoute("POST", "/api/identity/signinsharedlink", Session, &IdentityService::SignInBySharedLink);
    AddRoute("POST", "/api/identity/refreshaccesstoken", Session, &IdentityService::RefreshToken);
    AddRoute("POST", "/api/gnssbridgeaccess/create", Identity, &IdentityService::CreateGnssRelayToken);
  }

 private:
  // The common end of every sign-in and renewal. Each call creates a new access token, while the
  // refresh token is built from the role's prefix and the identity's own token, so it is the same
  // each time.
  ServiceResponse CreateIdentityResponse(const DemoSite::Identity& identity, const Role& role) {
    IdentityViewModel identityResponse;
    identityResponse.AccessToken = Guid::New().Text();
    identityResponse.RefreshToken = std::string(role.RefreshTokenPrefix) + identity.Token;
    identityResponse.TokenType = "bearer";
    identityResponse.ExpiresIn = TOKEN_LIFETIME_SECONDS;
    identityResponse.Issued = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
    // Counts from the stored issue time instead of reading the clock again, so the two times
    // differ by exactly the lifetime.
    identityResponse.Expires = AddSeconds(identityResponse.Issued, TOKEN_LIFETIME_SECONDS);
    identityResponse.IdentityId = GuidFromText(identity.Token).Text();
    identityResponse.Roles = {role.Name};
    // Groups the pairs of company and team by comparing each with the last group only, so the
    // pairs of one company must be adjacent in identity.Teams. The pairs (a, t1), (a, t2) and (b,
    // empty) give the companies a and b, and the teams t1 and t2 for a. An empty team means access
    // to a company without naming a team, so b gets no team list.
    for (const auto& [companySlug, teamSlug] : identity.Teams) {
      if (identityResponse.CompaniesSlugs.empty() || identityResponse.CompaniesSlugs.back() != companySlug)
        identityResponse.CompaniesSlugs.push_back(companySlug);
      if (teamSlug.empty()) continue;
      auto& teamsByCompany = identityResponse.TeamSlugsPerCompany;
      if (teamsByCompany.empty() || teamsByCompany.back().first != companySlug)
        teamsByCompany.emplace_back(companySlug, std::vector<std::string>());
      teamsByCompany.back().second.push_back(teamSlug);
    }
    if (role.IsGuest) identityResponse.SharedLinkToken = SharedLinkTokenOf(identity);
    // Stores the address of the identity, not a copy. The elements of Site.Identities must
    // therefore stay in place as long as tokens refer to them.
    AccessTokens.emplace(identityResponse.AccessToken, &identity);
    return JsonResponse(identityResponse);
  }

  // Appends one plus sign per expiry of the links. After two expiries, the identity "abc" has the
  // token "link-abc++", and tokens given out earlier no longer match.
  std::string SharedLinkTokenOf(const DemoSite::Identity& identity) const {
    return "link-" + identity.Token + std::string(static_cast<std::size_t>(SharedLinkExpiryCount), '+');
  }

  // Returns the element of Site.Identities itself, because CreateIdentityResponse keeps its
  // address.
  const DemoSite::Identity& FindIdentityByToken(const std::string& token) const {
    for (const DemoSite::Identity& identity : Site.Identities)
      if (identity.Token == token) return identity;
    throw HttpError{403, "The sign-in token is not valid."};
  }

  ServiceResponse SignIn(const ApiCall& apiCall) {
    return CreateIdentityResponse(FindIdentityByToken(ParseBody<SignInBody>(apiCall.Body()).Token), DEVICE_ROLE);
  }
  ServiceResponse SignInSuperDevice(const ApiCall& apiCall) {
    return CreateIdentityResponse(FindIdentityByToken(ParseBody<SignInBody>(apiCall.Body()).Token), SUPER_DEVICE_ROLE);
  }
  // Ignores the request's body and takes the first identity, so the site must have at least one.
  ServiceResponse SignInByDeviceId(const ApiCall&) {
    return CreateIdentityResponse(Site.Identities.front(), DEVICE_ROLE);
  }
  ServiceResponse SignInBySharedLink(const ApiCall& apiCall) {
    return CreateIdentityResponse(FindIdentityByToken(ParseBody<SignInBody>(apiCall.Body()).SharedLinkData),
                                  GUEST_ROLE);
  }
  ServiceResponse RefreshToken(const ApiCall& apiCall) {
    const std::string refreshToken = ParseBody<ValueViewModel<std::string>>(apiCall.Body()).Data;
    // At most one prefix fits a token, so the order of the roles has no effect. The rest of the
    // text after the prefix is the identity's token, the reverse of what CreateIdentityResponse
    // builds.
    for (const Role& role : {DEVICE_ROLE, SUPER_DEVICE_ROLE, GUEST_ROLE}) {
      if (!refreshToken.starts_with(role.RefreshTokenPrefix)) continue;
      const DemoSite::Identity& identity = FindIdentityByToken(refreshToken.substr(role.RefreshTokenPrefix.size()));
      // Compares with the token as it is now, so a guest's renewal fails once the expiry count has
      // risen. Signing in again through the link returns the current token.
      if (role.IsGuest && apiCall.Header("x-shared-link-token") != SharedLinkTokenOf(identity))
        throw HttpError{403, "The shared link has ended."};
      return CreateIdentityResponse(identity, role);
    }
    throw HttpError{403, "The refresh token is not valid."};
  }
  // The relay token is only returned. Unlike an access token, it is not added to AccessTokens.
  ServiceResponse CreateGnssRelayToken(const ApiCall&) {
    return JsonResponse(ValueViewModel<std::string>{Guid::New().Text()});
  }
};

}  // namespace

// The only way for other files to create the service, because its class is local to this one.
std::unique_ptr<DemoService> MakeIdentityService(DemoOrganisation& organisation) {
  return std::make_unique<IdentityService>(organisation);
}

}  // namespace plom
