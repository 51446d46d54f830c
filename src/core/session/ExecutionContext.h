// A component of the scene that stores the properties of the session.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "Company.h"
#include "Component.h"
#include "IExecutionContext.h"

namespace plom {

// Most of the properties, with their exact types:
//   "SessionId" Guid · "DeviceName", "DeviceId" std::string · "DeviceType" DeviceType · "IsTraceLogEnabled" bool
//   "FirstCalibrationMade" bool, true from the first calibration on
//   "IdentityData", "RefusedIdentity", "ForbiddenIdentity" IdentityPtr · "DeviceCompanies" std::vector<CompanyPtr>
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
  static std::string GetDeviceName();  // the phone's name, or its model if the name is empty or "<unknown>"

 protected:
  void Store(std::string_view name, std::any value) override;
  bool Find(std::string_view name, std::any& value) const override;

 private:
  class PropertyStore;
  std::shared_ptr<PropertyStore> _store;
  friend std::shared_ptr<IExecutionContext> SessionProperties();
};

// Returns the properties of the running session, or null. Any thread may use them, also after the end of the scene.
std::shared_ptr<IExecutionContext> SessionProperties();

}  // namespace plom
