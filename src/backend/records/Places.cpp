#include "Places.h"

#include "Culture.h"

namespace plom {

std::string CandidateViewModel::GetReadableIdentificator() const {
  constexpr int MAX_DECIMALS = 12;
  if (!FormattedAddress.empty()) return FormattedAddress;
  return FormatNumberForUser(Geometry.Location.Latitude, 0, MAX_DECIMALS) + ", " +
         FormatNumberForUser(Geometry.Location.Longitude, 0, MAX_DECIMALS);
}

}  // namespace plom
