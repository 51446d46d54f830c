// Finds places by a text that the user has typed.
#pragma once

#include "Places.h"
#include "RestClient.h"

namespace plom {

enum class InputType { TextQuery, PhoneNumber };
PLOM_DESCRIBE_ENUM(InputType, TextQuery, PhoneNumber)

// Flags that select the fields which the response contains for each place.
enum class BasicOutputFields {
  FormattedAddress = 1,
  Geometry = 2,
  Icon = 4,
  Id = 8,
  Name = 16,
  PermanentlyClosed = 32,
  Photos = 64,
  PlaceId = 128,
  PlusCode = 256,
  Scope = 512,
  Types = 1024
};
constexpr BasicOutputFields operator|(BasicOutputFields a, BasicOutputFields b) {
  return static_cast<BasicOutputFields>(static_cast<int>(a) | static_cast<int>(b));
}

class GooglePlacesApiClient {
 public:
  GooglePlacesApiClient(std::string googleApiKey, SessionPtr executionContext);

  RoutineOf<PlaceViewModel> FindPlace(const std::string& input, InputType inputType,
                                      std::optional<BasicOutputFields> outputFields = {}) const;

 private:
  RestClient _client;
};

}  // namespace plom
