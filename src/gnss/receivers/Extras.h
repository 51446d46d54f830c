// Values that a receiver's companion application adds to the phone's location.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Describe.h"
#include "ILog.h"

namespace plom {

// Keys are case-insensitive. An empty number is read as 0. If a number cannot be converted, the value is logged, and
// the default value is returned.
class Extras {
 public:
  Extras(const std::vector<std::pair<std::string, std::string>>& data, LogPtr log);

  double GetDouble(std::string_view key, double defaultValue) const;
  int GetInteger(std::string_view key, int defaultValue) const;
  std::string GetText(std::string_view key, const std::string& defaultValue) const;
  // Converts the exact name of an enumerator of E, or its number.
  template <DescribedEnum E>
  E GetEnum(std::string_view key, E defaultValue) const {
    const std::string* value = Find(key);
    if (!value) return defaultValue;
    if (const auto enumerator = ParseEnum<E>(*value)) return *enumerator;
    return static_cast<E>(GetInteger(key, static_cast<int>(defaultValue)));
  }

  const std::string& Raw() const { return _raw; }  // all keys and values as text

 private:
  const std::string* Find(std::string_view key) const;
  template <class T>
  T GetParsedValue(std::string_view key, T defaultValue, std::optional<T> (*parse)(std::string_view)) const;

  std::map<std::string, std::string> _data;  // keys are in lower case
  std::string _raw;
  LogPtr _log;
};

}  // namespace plom
