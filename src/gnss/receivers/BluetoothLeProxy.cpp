#include "BluetoothLeProxy.h"

#include "Positioning.h"
#include "Scene.h"
#include "Text.h"

namespace plom {
namespace {

template <class Action, class... Arguments>
void CallIfSet(const Action& action, const Arguments&... arguments) {
  const Action actionCopy = action;  // the call may replace the stored action
  if (actionCopy) actionCopy(arguments...);
}

// Returns the scene object of the BluetoothDeviceScript, or null. Searches only the top level of the scene, because the
// scene may have thousands of objects.
SceneObject* FindScriptObject() { return FindObject("/" + std::string(BluetoothDeviceScript::OBJECT_NAME)); }

}  // namespace

BluetoothLeProxy::BluetoothLeProxy(std::shared_ptr<IBluetoothSerial> plugin) : _bluetoothPlugin(std::move(plugin)) {
  if (!_bluetoothPlugin) throw std::runtime_error("This phone has no Bluetooth plug-in.");
}

BluetoothDeviceScript& BluetoothLeProxy::GetOrCreateDeviceScript() {
  SceneObject* scriptObject = FindScriptObject();
  if (!scriptObject) scriptObject = SceneObject::Create(std::string(BluetoothDeviceScript::OBJECT_NAME)).Get();
  return scriptObject->GetOrAdd<BluetoothDeviceScript>();
}

void BluetoothLeProxy::Initialize(bool asCentral, bool asPeripheral, std::function<void()> action,
                                  std::function<void(const std::string& error)> errorAction) {
  BluetoothDeviceScript& deviceScript = GetOrCreateDeviceScript();
  deviceScript.CancelObjectDestruction();
  deviceScript.InitializedAction = std::move(action);
  deviceScript.ErrorAction = std::move(errorAction);
  _bluetoothPlugin->Initialize(asCentral, asPeripheral);
}

void BluetoothLeProxy::GetPairedDevices(
    std::function<void(const std::string& address, const std::string& name)> action) {
  BluetoothDeviceScript& deviceScript = GetOrCreateDeviceScript();
  deviceScript.DiscoveredPeripheralAction = std::move(action);
  deviceScript.DiscoveredAddresses.clear();
  _bluetoothPlugin->GetPairedDevices();
}

void BluetoothLeProxy::ConnectToDevice(
    const std::string& address, std::function<void(const std::string& sentence)> action,
    std::function<void(const std::string& name, const std::string& address)> connectionSuccess,
    std::function<void(const std::string& error)> connectionFailed) {
  BluetoothDeviceScript& deviceScript = GetOrCreateDeviceScript();
  deviceScript.NmeaMessageAction = std::move(action);
  deviceScript.ConnectionSuccessAction = std::move(connectionSuccess);
  deviceScript.ConnectionFailedAction = std::move(connectionFailed);
  _bluetoothPlugin->ConnectToDevice(address);
}

void BluetoothLeProxy::DeInitialize(std::function<void()> action) {
  const SceneObject* scriptObject = FindScriptObject();  // null while the scene is destroyed
  if (auto* deviceScript = scriptObject ? scriptObject->Get<BluetoothDeviceScript>() : nullptr)
    deviceScript->AddPendingDeInitialization(std::move(action));
  _bluetoothPlugin->DeInitialize();
}

void BluetoothDeviceScript::CancelObjectDestruction() {
  for (PendingDeInitialization& deInitialization : _pendingDeInitializations)
    deInitialization.DestroysSceneObject = false;
}

void BluetoothDeviceScript::HandleDeInitialized() {
  if (_pendingDeInitializations.empty()) return;
  const PendingDeInitialization oldestDeInitialization = std::move(_pendingDeInitializations.front());
  _pendingDeInitializations.pop_front();
  if (oldestDeInitialization.DestroysSceneObject && _pendingDeInitializations.empty())
    Destroy(Ref<SceneObject>(&Object()));
  CallIfSet(oldestDeInitialization.Action);
}

// Calls the callback for the message's keyword. Further parts follow the keyword, separated by "~". Messages with too
// few parts are ignored.
void BluetoothDeviceScript::OnBluetoothMessage(const std::string& message) {
  const std::vector<std::string> messageParts = Split(message, '~');
  if (const auto& plugin = CurrentPositioning().Bluetooth)
    for (std::size_t i = 0; i < messageParts.size(); ++i) plugin->Log(Format("Part: {0} - {1}", i, messageParts[i]));

  const auto hasKeywordAndParts = [&](std::string_view keyword, std::size_t partCount) {
    return message.starts_with(keyword) && messageParts.size() > partCount;
  };
  if (hasKeywordAndParts("NMEABluetoothData", 1)) {
    CallIfSet(NmeaMessageAction, messageParts[1]);
  } else if (hasKeywordAndParts("ConnectionFailed", 1)) {
    CallIfSet(ConnectionFailedAction, messageParts[1]);
  } else if (hasKeywordAndParts("ConnectionSuccess", 2)) {
    CallIfSet(ConnectionSuccessAction, messageParts[1], messageParts[2]);
  } else if (hasKeywordAndParts("Initialized", 0)) {
    CallIfSet(InitializedAction);
  } else if (hasKeywordAndParts("DeInitialized", 0)) {
    HandleDeInitialized();
  } else if (hasKeywordAndParts("Error", 0)) {
    CallIfSet(ErrorAction, messageParts.size() > 1 ? messageParts[1] : std::string());
  } else if (hasKeywordAndParts("DiscoveredPeripheral", 2)) {
    const auto discoveredAddress = std::find(DiscoveredAddresses.begin(), DiscoveredAddresses.end(), messageParts[1]);
    if (discoveredAddress != DiscoveredAddresses.end()) return;
    DiscoveredAddresses.push_back(messageParts[1]);
    CallIfSet(DiscoveredPeripheralAction, messageParts[1], messageParts[2]);
  }
}

}  // namespace plom
