#include "SignInSession.h"

namespace plom {
namespace {

// Reads a value of another session as it is kept there, whatever its type.
struct Reader : IExecutionContext {
  static bool FindIn(const IExecutionContext& session, std::string_view name, std::any& value) {
    constexpr bool (IExecutionContext::*find)(std::string_view, std::any&) const = &Reader::Find;
    return (session.*find)(name, value);
  }
};

}  // namespace

void SignInSession::BeginTransaction() {
  const std::lock_guard lock(_mutex);
  _onTrial.emplace();
}

bool SignInSession::IsInTransaction() const {
  const std::lock_guard lock(_mutex);
  return _onTrial.has_value();
}

void SignInSession::Keep() {
  const std::lock_guard lock(_mutex);
  if (!_onTrial) return;
  for (auto& [name, value] : *_onTrial) _session->SetProperty(name, std::move(value));
  _onTrial.reset();
}

void SignInSession::Forget() {
  const std::lock_guard lock(_mutex);
  _onTrial.reset();
}

void SignInSession::Store(std::string_view name, std::any value) {
  const std::lock_guard lock(_mutex);
  if (_onTrial)
    _onTrial->insert_or_assign(std::string(name), std::move(value));
  else
    _session->SetProperty(name, std::move(value));
}

bool SignInSession::Find(std::string_view name, std::any& value) const {
  const std::lock_guard lock(_mutex);
  if (_onTrial)
    if (const auto found = _onTrial->find(name); found != _onTrial->end()) {
      value = found->second;
      return true;
    }
  return Reader::FindIn(*_session, name, value);
}

}  // namespace plom
