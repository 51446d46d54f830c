// Properties of the session: named values of any type. Any thread may use them.
#pragma once

#include <any>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

namespace plom {

// Thrown if a property is requested with another type than it was stored with.
class InvalidCast : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};

class IExecutionContext {
 public:
  virtual ~IExecutionContext() = default;

  template <class T>
  void SetProperty(std::string_view name, T value) {
    Store(name, std::any(std::move(value)));
  }
  void SetProperty(std::string_view name, const char* value) { Store(name, std::any(std::string(value))); }

  // Throws std::invalid_argument if there is no property with this name.
  template <class T>
  T GetProperty(std::string_view name) const {
    std::any value;
    if (!Find(name, value))
      throw std::invalid_argument("Property with name '" + std::string(name) +
                                  "' does not represented in ExecutionContext");
    return Cast<T>(name, value);
  }

  // If there is no property with this name, returns false and sets the result to the default value of its type.
  template <class T>
  bool TryGetProperty(std::string_view name, T& result) const {
    std::any value;
    const bool isPresent = Find(name, value);
    result = isPresent ? Cast<T>(name, value) : T();
    return isPresent;
  }

 protected:
  virtual void Store(std::string_view name, std::any value) = 0;
  virtual bool Find(std::string_view name, std::any& value) const = 0;

 private:
  template <class T>
  static T Cast(std::string_view name, const std::any& value) {
    if (const T* typedValue = std::any_cast<T>(&value)) return *typedValue;
    throw InvalidCast("Property '" + std::string(name) + "' has another type than requested.");
  }
};

}  // namespace plom
