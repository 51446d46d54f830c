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
  _uncommitted.emplace();
}

bool SignInSession::IsInTransaction() const {
  const std::lock_guard lock(_mutex);
  return _uncommitted.has_value();
}

void SignInSession::Commit() {
  const std::lock_guard lock(_mutex);
  if (!_uncommitted) return;
  for (auto& [name, value] : *_uncommitted) _session->SetProperty(name, std::move(value));
  _uncommitted.reset();
}

void SignInSession::RollBack() {
  const std::lock_guard lock(_mutex);
  _uncommitted.reset();
}

void SignInSession::Store(std::string_view name, std::any value) {
  const std::lock_guard lock(_mutex);
  if (_uncommitted)
    _uncommitted->insert_or_assign(std::string(name), std::move(value));
  else
    _session->SetProperty(name, std::move(value));
}

bool SignInSession::Find(std::string_view name, std::any& value) const {
  const std::lock_guard lock(_mutex);
  if (_uncommitted)
    if (const auto found = _uncommitted->find(name); found != _uncommitted->end()) {
      value = found->second;
      return true;
    }
  return Reader::FindIn(*_session, name, value);
}

}  // namespace plom
