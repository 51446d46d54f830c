// Signing in, and tokens: for the services and for the receivers' relay.
#include "DemoService.h"
#include "Identity.h"

namespace plom {
namespace {

constexpr double TOKEN_SECONDS = 3600;

// The roles of identities, and how their refresh tokens begin. Those hold for good, also after a restart.
struct Role {
  const char* Name;
  std::string_view RefreshPrefix;
  bool IsGuest = false;
};
constexpr Role DEVICE{"Device", "refresh-"};
constexpr Role SUPER_DEVICE{"SuperDevice", "super-refresh-"};
constexpr Role GUEST{"Device", "guest-refresh-", true};

struct SignInBody {
  std::string Token;
  std::string SharedLinkData;
};
PLOM_DESCRIBE(SignInBody, Token, SharedLinkData)

class IdentityService : public DemoService {
 public:
  explicit IdentityService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    Add("POST", "/api/identity/signindevice", Session, &IdentityService::SignIn);
    Add("POST", "/api/identity/signinsuperdevice", Session, &IdentityService::SignInSuperDevice);
    Add("POST", "/api/identity/signinsuperdevicebydeviceid", Session, &IdentityService::SignInByDevice);
    Add("POST", "/api/identity/signinsharedlink", Session, &IdentityService::SignInBySharedLink);
    Add("POST", "/api/identity/refreshaccesstoken", Session, &IdentityService::RefreshToken);
    Add("POST", "/api/gnssbridgeaccess/create", Identity, &IdentityService::CreateRelayToken);
  }

 private:
  Answer Sign(const DemoSite::Identity& identity, const Role& role) {
    IdentityViewModel answer;
    answer.AccessToken = Guid::New().Text();
    answer.RefreshToken = std::string(role.RefreshPrefix) + identity.Token;
    answer.TokenType = "bearer";
    answer.ExpiresIn = TOKEN_SECONDS;
    answer.Issued = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
    answer.Expires = AddSeconds(answer.Issued, TOKEN_SECONDS);
    answer.IdentityId = GuidOf(identity.Token).Text();
    answer.Roles = {role.Name};
    for (const auto& [company, team] : identity.Teams) {
      if (answer.CompaniesSlugs.empty() || answer.CompaniesSlugs.back() != company)
        answer.CompaniesSlugs.push_back(company);
      if (team.empty()) continue;
      auto& teams = answer.TeamSlugsPerCompany;
      if (teams.empty() || teams.back().first != company) teams.emplace_back(company, std::vector<std::string>());
      teams.back().second.push_back(team);
    }
    if (role.IsGuest) answer.SharedLinkToken = LinkTokenOf(identity);
    Tokens.emplace(answer.AccessToken, &identity);
    return Of(answer);
  }

  std::string LinkTokenOf(const DemoSite::Identity& identity) const {
    return "link-" + identity.Token + std::string(static_cast<std::size_t>(EndedLinks), '+');
  }

  const DemoSite::Identity& IdentityOf(const std::string& token) const {
    for (const DemoSite::Identity& identity : Site.Identities)
      if (identity.Token == token) return identity;
    throw Refusal{403, "The sign-in token is not valid."};
  }

  Answer SignIn(const Call& call) { return Sign(IdentityOf(Read<SignInBody>(call.Body()).Token), DEVICE); }
  Answer SignInSuperDevice(const Call& call) {
    return Sign(IdentityOf(Read<SignInBody>(call.Body()).Token), SUPER_DEVICE);
  }
  Answer SignInByDevice(const Call&) { return Sign(Site.Identities.front(), DEVICE); }
  Answer SignInBySharedLink(const Call& call) {
    return Sign(IdentityOf(Read<SignInBody>(call.Body()).SharedLinkData), GUEST);
  }
  Answer RefreshToken(const Call& call) {
    const std::string token = Read<ValueViewModel<std::string>>(call.Body()).Data;
    for (const Role& role : {DEVICE, SUPER_DEVICE, GUEST}) {
      if (!token.starts_with(role.RefreshPrefix)) continue;
      const DemoSite::Identity& identity = IdentityOf(token.substr(role.RefreshPrefix.size()));
      if (role.IsGuest && call.Header("x-shared-link-token") != LinkTokenOf(identity))
        throw Refusal{403, "The shared link has ended."};
      return Sign(identity, role);
    }
    throw Refusal{403, "The refresh token is not valid."};
  }
  Answer CreateRelayToken(const Call&) { return Of(ValueViewModel<std::string>{Guid::New().Text()}); }
};

}  // namespace

std::unique_ptr<DemoService> MakeIdentityService(DemoOrganisation& organisation) {
  return std::make_unique<IdentityService>(organisation);
}

}  // namespace plom
