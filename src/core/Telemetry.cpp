/*
 * Builds usage events from the session, the phone and the clock, and passes them to a publisher.
 * The publisher comes from a replaceable factory, which logs events by default, and is created
 * together with a host object in the scene. Telemetry::Instance() ties these together and builds
 * everything anew once the host object is gone. Errors while an event is made or sent are logged,
 * so they do not disturb the calling code.
 */
#include "Telemetry.h"

#include "Clock.h"
#include "ErrorReason.h"
#include "LogManager.h"
#include "Phone.h"
#include "SceneExtensions.h"
#include "System.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

Telemetry::PublisherFactory& CurrentPublisherFactory() {
  static Telemetry::PublisherFactory publisherFactory = [](TelemetryPlaceholder&) {
    return std::make_unique<LogEventPublisher>();
  };
  return publisherFactory;
}

}  // namespace

void LogEventPublisher::SendEvent(const TelemetryEvent& event) {
  static const LogPtr log = LogManager::GetLogger<LogEventPublisher>();
  if (event.EventType != Constants::TelemetryEvents::USER_LOCATION) log->LogInfo(ToJson(event));
}

// Affects only instances created later; an existing one keeps its publisher. Set the factory
// before the first call of Instance().
void Telemetry::SetPublisherFactory(PublisherFactory factory) { CurrentPublisherFactory() = std::move(factory); }

Telemetry& Telemetry::Instance() {
  static std::unique_ptr<Telemetry> instance;
  // The host can be destroyed with its scene objects while this static pointer lives on.
  // Rebuilding deletes the previous instance, so callers should not keep the returned reference.
  if (!instance || !instance->_routineHost) instance.reset(new Telemetry);
  return *instance;
}

Telemetry::Telemetry()
    : _sessionProperties(&ExecutionContext::Instance()),
      _deviceId(_sessionProperties->GetProperty<std::string>("DeviceId")),
      _log(LogManager::GetLogger<Telemetry>()) {
  const auto hostObject = SceneObject::Create("TelemetryPlaceholder");
  try {
    AddToRoot(*hostObject);
    _routineHost = &hostObject->Add<TelemetryPlaceholder>();
    _publisher = CurrentPublisherFactory()(*_routineHost);
  } catch (...) {
    // The destructor does not run if a constructor throws, so the host object must be removed here
    // or it would stay in the scene.
    DestroyNow(hostObject);
    throw;
  }
}

void Telemetry::Send(std::string_view eventType, JsonMap<std::string> data) {
  try {
    // The event is made inside the try block, so an empty event type or device ID is also logged
    // instead of thrown.
    _publisher->SendEvent(MakeEvent(eventType, std::move(data)));
  } catch (...) {
    _log->LogError(Format("Telemetry error: {0}: {1}", eventType, MessageOf(std::current_exception())));
  }
}

TelemetryEvent Telemetry::MakeEvent(std::string_view eventType, JsonMap<std::string> data) const {
  ThrowIfEmpty(_deviceId, "deviceId");
  ThrowIfEmpty(eventType, "eventType");
  const ISystem& phoneSystem = *CurrentPhone().System;
  TelemetryEvent event;
  event.Id = Guid::New();
  // Session and company are read anew for each event, whereas the device ID was read once in the
  // constructor.
  event.SessionId = _sessionProperties->GetProperty<Guid>("SessionId");
  event.DeviceId = _deviceId;
  event.CreationDateUtc = CurrentClock().UtcNow();
  event.EventType = eventType;
  event.Data = std::move(data);
  event.DeviceName = _sessionProperties->GetProperty<std::string>("DeviceName");
  event.AppVersion = phoneSystem.ApplicationVersion();
  event.OS = phoneSystem.OperatingSystem();
  event.DeviceModel = phoneSystem.DeviceModel();
  // Without an active company, the event goes out with its company fields unset. A company that is
  // set but null is an error, and Send() then logs it and drops the event.
  if (CompanyPtr company; _sessionProperties->TryGetProperty("ActiveCompany", company)) {
    if (!company) throw std::logic_error("The active company is empty.");
    event.CompanyId = company->Id;
    event.CompanySlug = company->Slug;
    event.TeamSlug = company->TeamSlug;
  }
  return event;
}

}  // namespace plom
