#include "BluetoothLeProxy.h"

#include "Positioning.h"
#include "Scene.h"
#include "Text.h"

namespace plom {
namespace {

template <class Action, class... Arguments>
void Call(const Action& action, const Arguments&... arguments) {
  const Action current = action;  // a copy, because the call may replace the original
  if (current) current(arguments...);
}

// Searches only the top level of the scene: this may be called often, and the scene may have thousands of objects.
SceneObject* FindReceiver() { return FindObject("/" + std::string(BluetoothDeviceScript::OBJECT_NAME)); }

}  // namespace

BluetoothLeProxy::BluetoothLeProxy(std::shared_ptr<IBluetoothSerial> plugin) : _bluetoothPlugin(std::move(plugin)) {
  if (!_bluetoothPlugin) throw std::runtime_error("This phone has no Bluetooth plug-in.");
}

BluetoothDeviceScript& BluetoothLeProxy::Receiver() {
  SceneObject* object = FindReceiver();
  if (!object) object = SceneObject::Create(std::string(BluetoothDeviceScript::OBJECT_NAME)).Get();
  return object->GetOrAdd<BluetoothDeviceScript>();
}

void BluetoothLeProxy::Initialize(bool asCentral, bool asPeripheral, std::function<void()> action,
                                  std::function<void(const std::string& error)> errorAction) {
  BluetoothDeviceScript& receiver = Receiver();
  receiver.KeepAlive();
  receiver.InitializedAction = std::move(action);
  receiver.ErrorAction = std::move(errorAction);
  _bluetoothPlugin->Initialize(asCentral, asPeripheral);
}

void BluetoothLeProxy::GetPairedDevices(
    std::function<void(const std::string& address, const std::string& name)> action) {
  BluetoothDeviceScript& receiver = Receiver();
  receiver.DiscoveredPeripheralAction = std::move(action);
  receiver.DiscoveredAddresses.clear();
  _bluetoothPlugin->GetPairedDevices();
}

void BluetoothLeProxy::ConnectToDevice(
    const std::string& address, std::function<void(const std::string& sentence)> action,
    std::function<void(const std::string& name, const std::string& address)> connectionSuccess,
    std::function<void(const std::string& error)> connectionFailed) {
  BluetoothDeviceScript& receiver = Receiver();
  receiver.NmeaMessageAction = std::move(action);
  receiver.ConnectionSuccessAction = std::move(connectionSuccess);
  receiver.ConnectionFailedAction = std::move(connectionFailed);
  _bluetoothPlugin->ConnectToDevice(address);
}

void BluetoothLeProxy::DeInitialize(std::function<void()> action) {
  const SceneObject* object = FindReceiver();  // null while the scene is destroyed
  if (auto* receiver = object ? object->Get<BluetoothDeviceScript>() : nullptr)
    receiver->ExpectDeInitialized(std::move(action));
  _bluetoothPlugin->DeInitialize();
}

void BluetoothDeviceScript::KeepAlive() {
  for (DeInitialization& deInitialization : _deInitializations) deInitialization.DestroysReceiver = false;
}

void BluetoothDeviceScript::FinishDeInitialization() {
  if (_deInitializations.empty()) return;
  const DeInitialization finished = std::move(_deInitializations.front());
  _deInitializations.pop_front();
  if (finished.DestroysReceiver && _deInitializations.empty()) Destroy(Ref<SceneObject>(&Object()));
  Call(finished.Action);
}

// A message is a keyword and its parts, separated by "~". Messages with too few parts are ignored.
void BluetoothDeviceScript::OnBluetoothMessage(const std::string& message) {
  const std::vector<std::string> parts = Split(message, '~');
  if (const auto& plugin = CurrentPositioning().Bluetooth)
    for (std::size_t i = 0; i < parts.size(); ++i) plugin->Log(Format("Part: {0} - {1}", i, parts[i]));

  const auto isMessage = [&](std::string_view keyword, std::size_t count) {
    return message.starts_with(keyword) && parts.size() > count;
  };
  if (isMessage("NMEABluetoothData", 1)) {
    Call(NmeaMessageAction, parts[1]);
  } else if (isMessage("ConnectionFailed", 1)) {
    Call(ConnectionFailedAction, parts[1]);
  } else if (isMessage("ConnectionSuccess", 2)) {
    Call(ConnectionSuccessAction, parts[1], parts[2]);
  } else if (isMessage("Initialized", 0)) {
    Call(InitializedAction);
  } else if (isMessage("DeInitialized", 0)) {
    FinishDeInitialization();
  } else if (isMessage("Error", 0)) {
    Call(ErrorAction, parts.size() > 1 ? parts[1] : std::string());
  } else if (isMessage("DiscoveredPeripheral", 2)) {
    const auto found = std::find(DiscoveredAddresses.begin(), DiscoveredAddresses.end(), parts[1]);
    if (found != DiscoveredAddresses.end()) return;
    DiscoveredAddresses.push_back(parts[1]);
    Call(DiscoveredPeripheralAction, parts[1], parts[2]);
  }
}

}  // namespace plom
