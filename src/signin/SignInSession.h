// The session as signing in sees it. While a company is being added, whatever is stored here is on trial: the scene
// goes on with the identity and companies it had, until one of the new companies has been chosen.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "HttpExchange.h"

namespace plom {

class SignInSession : public IExecutionContext {
 public:
  explicit SignInSession(SessionPtr session) : _session(std::move(session)) {}

  void BeginTransaction();
  bool IsInTransaction() const;
  void Keep();    // what was on trial now holds for the whole application
  void Forget();  // as if nothing had been stored since the trial began

 protected:
  void Store(std::string_view name, std::any value) override;
  bool Find(std::string_view name, std::any& value) const override;

 private:
  using Properties = std::map<std::string, std::any, std::less<>>;

  const SessionPtr _session;
  mutable std::mutex _mutex;
  std::optional<Properties> _onTrial;
};

}  // namespace plom
