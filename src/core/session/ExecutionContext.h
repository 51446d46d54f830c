// The session's property bag as a component of the scene; it fills in what is known at launch.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "Company.h"
#include "Component.h"
#include "IExecutionContext.h"

namespace plom {

// What it holds, with the exact type to ask for:
//   "SessionId" Guid · "DeviceName", "DeviceId" std::string · "DeviceType" DeviceType · "IsTraceLogEnabled" bool
//   "FirstCalibrationMade" bool, true from the first calibration on
//   "IdentityData" IdentityPtr · "DeviceCompanies" std::vector<CompanyPtr>
//   "ActiveCompany" CompanyPtr · "ActiveCompanyId" Guid · "ActiveTeamSlug", "ActiveTeamName" std::string
class ExecutionContext : public Component, public IExecutionContext {
 public:
  ExecutionContext();

  // Sets "SessionId", "DeviceName", "DeviceId", "IsTraceLogEnabled", "FirstCalibrationMade" and "DeviceType".
  void OnCreated() override;
  void OnDestroyed() override;

  static ExecutionContext& Instance();

  Guid ActiveCompanyId() const { return GetProperty<Guid>("ActiveCompanyId"); }
  std::string ActiveCompanyTeamSlug() const { return GetProperty<std::string>("ActiveTeamSlug"); }
  CompanyPtr ActiveCompany() const { return GetProperty<CompanyPtr>("ActiveCompany"); }

  static std::string GetDeviceId();
  static std::string GetDeviceName();  // the model when the name is empty or "<unknown>"

 protected:
  void Store(std::string_view name, std::any value) override;
  bool Find(std::string_view name, std::any& value) const override;

 private:
  class Bag;
  std::shared_ptr<Bag> _bag;
  friend std::shared_ptr<IExecutionContext> SessionProperties();
};

// The bag of the running session for any thread, or none. It may be kept beyond the scene's end.
std::shared_ptr<IExecutionContext> SessionProperties();

}  // namespace plom
