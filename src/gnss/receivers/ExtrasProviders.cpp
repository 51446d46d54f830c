#include "ExtrasProviders.h"

#include <cmath>

#include "Text.h"
#include "TimeOfDay.h"

namespace plom {

Duration IExtrasProvider::GetDiffAge() const { return SecondsToDuration(_extras.GetDouble("diffAge", 0)); }

std::optional<double> EosToolsProExtrasProvider::GetUndulation() const {
  constexpr double MISSING_UNDULATION = std::numeric_limits<double>::lowest();
  const double undulation = _extras.GetDouble("undulation", MISSING_UNDULATION);
  return undulation == MISSING_UNDULATION ? std::nullopt : std::optional(undulation);
}

std::optional<Duration> EosToolsProExtrasProvider::GetUtcTime() const {
  constexpr std::string_view TIME_FORMAT = "HHmmss.ff";
  const std::string timeText = _extras.GetText("utcTime", "");
  return timeText.size() == TIME_FORMAT.size() && timeText[TIME_FORMAT.find('.')] == '.' ? ParseTimeOfDay(timeText)
                                                                                         : std::nullopt;
}

double CatalystExtrasProvider::Get3drms() const { return std::hypot(GetHrms(), GetVrms(0)); }

std::optional<Duration> CatalystExtrasProvider::GetUtcTime() const {
  return ParseTimeOfDay(_extras.GetText("utcTime", ""));
}

std::unique_ptr<IExtrasProvider> CreateExtrasProvider(const std::vector<std::pair<std::string, std::string>>& data,
                                                      const LogPtr& log) {
  Extras extras(data, log);
  if (EqualsIgnoreCase(extras.GetText("mockProvider", ""), "EosToolsPro"))
    return std::make_unique<EosToolsProExtrasProvider>(std::move(extras));
  return std::make_unique<CatalystExtrasProvider>(std::move(extras));
}

}  // namespace plom
