// Session properties with transactions, for the sign-in. While the user adds a company, only SignInSession returns the
// new values. The rest of the application uses the old identity and companies, until the user has chosen a new company.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "HttpExchange.h"

namespace plom {

class SignInSession : public IExecutionContext {
 public:
  explicit SignInSession(SessionPtr session) : _applicationSession(std::move(session)) {}

  void BeginTransaction();
  bool IsInTransaction() const;
  void Commit();    // copies the transaction's values to the application's session
  void RollBack();  // discards all values that were stored since BeginTransaction()

 protected:
  void Store(std::string_view name, std::any value) override;
  bool Find(std::string_view name, std::any& value) const override;

 private:
  using Properties = std::map<std::string, std::any, std::less<>>;

  const SessionPtr _applicationSession;
  mutable std::mutex _mutex;
  std::optional<Properties> _uncommittedProperties;
};

}  // namespace plom
