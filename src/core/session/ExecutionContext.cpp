#include "ExecutionContext.h"

#include "Identity.h"
#include "Phone.h"
#include "Scene.h"
#include "System.h"

namespace plom {

class ExecutionContext::Bag : public IExecutionContext {
 public:
  void Store(std::string_view name, std::any value) override {
    const std::lock_guard lock(_mutex);
    _properties.insert_or_assign(std::string(name), std::move(value));
  }
  bool Find(std::string_view name, std::any& value) const override {
    const std::lock_guard lock(_mutex);
    const auto found = _properties.find(name);
    if (found == _properties.end()) return false;
    value = found->second;
    return true;
  }

 private:
  mutable std::mutex _mutex;
  std::map<std::string, std::any, std::less<>> _properties;
};

namespace {

struct RunningSession {
  std::mutex Mutex;
  std::shared_ptr<IExecutionContext> Properties;
};

RunningSession& Running() {
  static auto* session = new RunningSession;  // outlives every thread that still logs at exit
  return *session;
}

}  // namespace

std::shared_ptr<IExecutionContext> SessionProperties() {
  const std::lock_guard lock(Running().Mutex);
  return Running().Properties;
}

ExecutionContext::ExecutionContext() : _bag(std::make_shared<Bag>()) {}

void ExecutionContext::OnCreated() {
  SetProperty("SessionId", Guid::New());
  SetProperty("DeviceName", GetDeviceName());
  SetProperty("DeviceId", GetDeviceId());
  SetProperty("IsTraceLogEnabled", false);
  SetProperty("FirstCalibrationMade", false);
  SetProperty("DeviceType", DeviceType::Android);
  const std::lock_guard lock(Running().Mutex);
  Running().Properties = _bag;
}

void ExecutionContext::OnDestroyed() {
  const std::lock_guard lock(Running().Mutex);
  if (Running().Properties == _bag) Running().Properties = nullptr;
}

ExecutionContext& ExecutionContext::Instance() {
  static Ref<ExecutionContext> instance;
  if (!instance) instance = FindComponent<ExecutionContext>();
  if (!instance)
    throw std::logic_error("The scene has no ExecutionContext; create it before whatever reads the session.");
  return *instance;
}

std::string ExecutionContext::GetDeviceId() { return CurrentPhone().System->DeviceId(); }

std::string ExecutionContext::GetDeviceName() {
  const std::string name = CurrentPhone().System->DeviceName();
  return name.empty() || name == "<unknown>" ? CurrentPhone().System->DeviceModel() : name;
}

void ExecutionContext::Store(std::string_view name, std::any value) { _bag->Store(name, std::move(value)); }
bool ExecutionContext::Find(std::string_view name, std::any& value) const { return _bag->Find(name, value); }

}  // namespace plom
