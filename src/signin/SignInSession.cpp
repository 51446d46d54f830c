#include "SignInSession.h"

namespace plom {
namespace {

// Gives access to the protected Find() of another session, which returns values of any type.
struct Reader : IExecutionContext {
  static bool FindIn(const IExecutionContext& session, std::string_view name, std::any& value) {
    constexpr bool (IExecutionContext::*find)(std::string_view, std::any&) const = &Reader::Find;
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
  for (auto& [name, value] : *_uncommittedProperties) _session->SetProperty(name, std::move(value));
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
    _session->SetProperty(name, std::move(value));
}

bool SignInSession::Find(std::string_view name, std::any& value) const {
  const std::lock_guard lock(_mutex);
  if (_uncommittedProperties)
    if (const auto found = _uncommittedProperties->find(name); found != _uncommittedProperties->end()) {
      value = found->second;
      return true;
    }
  return Reader::FindIn(*_session, name, value);
}

}  // namespace plom
