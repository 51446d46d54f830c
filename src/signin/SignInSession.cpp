#include "SignInSession.h"

namespace plom {
namespace {

// Gives access to the protected function Find() of another session, which finds properties of any type.
struct SessionReader : IExecutionContext {
  static bool FindIn(const IExecutionContext& session, std::string_view name, std::any& value) {
    constexpr bool (IExecutionContext::*find)(std::string_view, std::any&) const = &SessionReader::Find;
    return (session.*find)(name, value);
  }
};

}  // namespace

void SignInSession::BeginTransaction() {
  const std::lock_guard lock(_mutex);
  _uncommittedProperties.emplace();
}

bool SignInSession::IsInTransaction() const {
  const std::lock_guard lock(_mutex);
  return _uncommittedProperties.has_value();
}

void SignInSession::Commit() {
  const std::lock_guard lock(_mutex);
  if (!_uncommittedProperties) return;
  for (auto& [name, value] : *_uncommittedProperties) _applicationSession->SetProperty(name, std::move(value));
  _uncommittedProperties.reset();
}

void SignInSession::RollBack() {
  const std::lock_guard lock(_mutex);
  _uncommittedProperties.reset();
}

void SignInSession::Store(std::string_view name, std::any value) {
  const std::lock_guard lock(_mutex);
  if (_uncommittedProperties)
    _uncommittedProperties->insert_or_assign(std::string(name), std::move(value));
  else
    _applicationSession->SetProperty(name, std::move(value));
}

bool SignInSession::Find(std::string_view name, std::any& value) const {
  const std::lock_guard lock(_mutex);
  if (_uncommittedProperties)
    if (const auto property = _uncommittedProperties->find(name); property != _uncommittedProperties->end()) {
      value = property->second;
      return true;
    }
  return SessionReader::FindIn(*_applicationSession, name, value);
}

}  // namespace plom
