#include "ExtrasProviders.h"

#include <cmath>

#include "Text.h"
#include "TimeOfDay.h"

namespace plom {

Duration IExtrasProvider::GetDiffAge() const { return SecondsToDuration(_extras.GetDouble("diffAge", 0)); }

std::optional<double> EosToolsProExtrasProvider::GetUndulation() const {
  constexpr double MISSING = std::numeric_limits<double>::lowest();
  const double undulation = _extras.GetDouble("undulation", MISSING);
  return undulation == MISSING ? std::nullopt : std::optional(undulation);
}

std::optional<Duration> EosToolsProExtrasProvider::GetUtcTime() const {
  constexpr std::string_view FORMAT = "HHmmss.ff";
  const std::string text = _extras.GetText("utcTime", "");
  return text.size() == FORMAT.size() && text[FORMAT.find('.')] == '.' ? ParseTimeOfDay(text) : std::nullopt;
}

double CatalystExtrasProvider::Get3drms() const { return std::hypot(GetHrms(), GetVrms(0)); }

std::optional<Duration> CatalystExtrasProvider::GetUtcTime() const {
  return ParseTimeOfDay(_extras.GetText("utcTime", ""));
}

std::unique_ptr<IExtrasProvider> ReadExtras(const std::vector<std::pair<std::string, std::string>>& data,
                                            const LogPtr& log) {
  Extras extras(data, log);
  if (EqualsIgnoreCase(extras.GetText("mockProvider", ""), "EosToolsPro"))
    return std::make_unique<EosToolsProExtrasProvider>(std::move(extras));
  return std::make_unique<CatalystExtrasProvider>(std::move(extras));
}

}  // namespace plom
