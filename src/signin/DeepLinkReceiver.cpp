#include "DeepLinkReceiver.h"

#include "LogManager.h"
#include "Phone.h"
#include "System.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view PLOM_INTERNAL_SCHEME = "dranokplom";
constexpr std::string_view GNSS_DIRECT_SCHEME = "com.dranok.plom";
constexpr std::string_view ACTION_KEY = "action";
constexpr std::string_view TOKEN_KEY = "token";
constexpr std::string_view COMPANY_SLUG_KEY = "company-slug";
constexpr std::string_view TEAM_SLUG_KEY = "team-slug";
constexpr std::string_view SHAREDLINK_ACTION = "sharedlink";

std::string_view SchemeOf(std::string_view link) {
  const std::string_view scheme = link.substr(0, link.find(':'));
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  const auto isSchemeCharacter = [&](char c) {
    return isLetter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
  };
  if (scheme.size() == link.size() || scheme.empty() || !isLetter(scheme.front()) ||
      !std::all_of(scheme.begin(), scheme.end(), isSchemeCharacter))
    throw std::invalid_argument("The deep link is not an absolute URL.");
  return scheme;
}

std::string DecodeFormText(std::string_view text) { return PercentDecode(Replace(text, "+", " ")); }

}  // namespace

std::string GetDeeplinkValueByKey(std::string_view deeplink, std::string_view key) {
  const std::string_view linkWithoutFragment = deeplink.substr(0, deeplink.find('#'));
  const std::size_t questionMarkIndex = linkWithoutFragment.find('?');
  if (questionMarkIndex == std::string_view::npos) return {};
  std::vector<std::string> values;
  for (const std::string& parameter : Split(linkWithoutFragment.substr(questionMarkIndex + 1), '&')) {
    const std::size_t equalsIndex = parameter.find('=');
    if (equalsIndex != std::string::npos && EqualsIgnoreCase(DecodeFormText(parameter.substr(0, equalsIndex)), key))
      values.push_back(DecodeFormText(parameter.substr(equalsIndex + 1)));
  }
  return Join(values, ",");
}

DeepLinkReceiver::DeepLinkReceiver() : _log(LogManager::GetLogger<DeepLinkReceiver>()) {}

void DeepLinkReceiver::OnCreated() {
  CurrentPhone().DeepLinks->LinkReceived.AddListener(this, &DeepLinkReceiver::OnDeeplink);
}

void DeepLinkReceiver::OnFirstFrame() {
  if (const auto link = CurrentPhone().DeepLinks->TakeStartLink()) OnDeeplink(*link);
}

void DeepLinkReceiver::OnDeeplink(const std::string& deeplink) {
  _log->LogInfo("onDeeplink");  // without the link, which may contain a token
  try {
    const std::string_view scheme = SchemeOf(deeplink);
    if (EqualsIgnoreCase(scheme, PLOM_INTERNAL_SCHEME)) {
      _log->LogInfoFormat("Deep link with scheme {0} is handled.", PLOM_INTERNAL_SCHEME);
      PlomInternalSchemeHandler(deeplink);
    } else if (EqualsIgnoreCase(scheme, GNSS_DIRECT_SCHEME)) {
      _log->LogInfoFormat("Deep link with scheme {0} is handled.", GNSS_DIRECT_SCHEME);
      GnssDirectMessageReceived.Invoke(deeplink);
    }
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void DeepLinkReceiver::PlomInternalSchemeHandler(const std::string& deeplink) {
  const bool isSharedLink = GetDeeplinkValueByKey(deeplink, ACTION_KEY) == SHAREDLINK_ACTION;
  const SignInTokenData tokenData{GetDeeplinkValueByKey(deeplink, TOKEN_KEY),
                                  GetDeeplinkValueByKey(deeplink, COMPANY_SLUG_KEY),
                                  GetDeeplinkValueByKey(deeplink, TEAM_SLUG_KEY),
                                  isSharedLink ? SignInTokenType::SharedLink : SignInTokenType::OneTimeToken};
  _signInRequestedOldEvents.push_back(tokenData);
  SignInTriggered.Invoke(tokenData);
}

std::vector<SignInTokenData> DeepLinkReceiver::GetLatestSignInTriggeredEvents() {
  return std::exchange(_signInRequestedOldEvents, {});
}

std::optional<SignInTokenData> DeepLinkReceiver::NewestPendingSignIn() const {
  if (_signInRequestedOldEvents.empty()) return {};
  return _signInRequestedOldEvents.back();
}

void DeepLinkReceiver::DeletePendingSignIns(const SignInTokenData& usedLink) {
  const auto newestMatch = std::find(_signInRequestedOldEvents.rbegin(), _signInRequestedOldEvents.rend(), usedLink);
  _signInRequestedOldEvents.erase(_signInRequestedOldEvents.begin(), newestMatch.base());
}

}  // namespace plom
