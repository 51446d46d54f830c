/*
 * Holds the session's properties in a store with its own lock, separate from the scene component
 * that fills it. The component publishes the store when it is created and withdraws it when
 * destroyed, while threads that already hold the store can go on using it.
 */
#include "ExecutionContext.h"

#include "Identity.h"
#include "Phone.h"
#include "Scene.h"
#include "System.h"

namespace plom {

class ExecutionContext::PropertyStore : public IExecutionContext {
 public:
  // An existing property is replaced, even by a value of another type.
  void Store(std::string_view name, std::any value) override {
    const std::lock_guard lock(_mutex);
    _properties.insert_or_assign(std::string(name), std::move(value));
  }
  bool Find(std::string_view name, std::any& value) const override {
    const std::lock_guard lock(_mutex);
    const auto property = _properties.find(name);
    if (property == _properties.end()) return false;
    // The value is copied under the lock, so a later Store cannot change what the caller reads.
    value = property->second;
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

RunningSession& GetRunningSession() {
  // The session is never destroyed, because other threads may use it until the program ends.
  static auto* session = new RunningSession;
  return *session;
}

}  // namespace

std::shared_ptr<IExecutionContext> SessionProperties() {
  const std::lock_guard lock(GetRunningSession().Mutex);
  // The shared pointer is copied before the lock is released, which keeps the store alive for the
  // caller.
  return GetRunningSession().Properties;
}

ExecutionContext::ExecutionContext() : _store(std::make_shared<PropertyStore>()) {}

void ExecutionContext::OnCreated() {
  SetProperty("SessionId", Guid::New());
  SetProperty("DeviceName", GetDeviceName());
  SetProperty("DeviceId", GetDeviceId());
  SetProperty("IsTraceLogEnabled", false);
  SetProperty("FirstCalibrationMade", false);
  SetProperty("DeviceType", DeviceType::Android);
  // The store is published only after the initial properties are set, so other threads find them
  // complete.
  const std::lock_guard lock(GetRunningSession().Mutex);
  GetRunningSession().Properties = _store;
}

void ExecutionContext::OnDestroyed() {
  const std::lock_guard lock(GetRunningSession().Mutex);
  // Another context may have published its store in the meantime, and that one must stay.
  if (GetRunningSession().Properties == _store) GetRunningSession().Properties = nullptr;
}

ExecutionContext& ExecutionContext::Instance() {
  static Ref<ExecutionContext> instance;
  // The reference becomes empty when the component is destroyed, so the next call searches the
  // scene again.
  if (!instance) instance = FindComponent<ExecutionContext>();
  if (!instance)
    throw std::logic_error("The scene has no ExecutionContext; create it before components that read the session.");
  return *instance;
}

std::string ExecutionContext::GetDeviceId() { return CurrentPhone().System->DeviceId(); }

std::string ExecutionContext::GetDeviceName() {
  const std::string name = CurrentPhone().System->DeviceName();
  return name.empty() || name == "<unknown>" ? CurrentPhone().System->DeviceModel() : name;
}

void ExecutionContext::Store(std::string_view name, std::any value) { _store->Store(name, std::move(value)); }
bool ExecutionContext::Find(std::string_view name, std::any& value) const { return _store->Find(name, value); }

}  // namespace plom
