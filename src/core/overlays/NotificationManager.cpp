#include "NotificationManager.h"

#include "Clock.h"
#include "NotificationController.h"
#include "ToastLayout.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double DUPLICATE_SECONDS = 5;

// Keeps a new toast invisible until ToastLayout positions it at the end of the frame.
void MoveOffScreen(SceneObject& toast) {
  RectOf(toast).SetAnchors({0, 1}, {0, 1}).SetPivot({0, 1}).SetAnchoredPosition(Vector2(2 * ScreenSize().y));
}

}  // namespace

NotificationManager::NotificationManager()
    : Templates{{NotificationType::Info, &BuildInfoToast},
                {NotificationType::Success, &BuildSuccessToast},
                {NotificationType::Warning, &BuildWarningToast},
                {NotificationType::Error, &BuildErrorToast}} {}

void NotificationManager::ShowNotification(NotificationType type, const std::string& text) {
  const double now = CurrentClock().MonotonicSeconds();
  std::erase_if(_entries, [&](const Entry& entry) { return now - entry.CreatedSeconds > DUPLICATE_SECONDS; });
  if (Find(type, text)) return;
  MakeToast(type, text, false);
  _entries.push_back({type, text, now, {}});
}

Guid NotificationManager::ShowNotificationPermanent(NotificationType type, const std::string& text) {
  if (const Entry* entry = Find(type, text)) return entry->Id;
  return Register(type, text, MakeToast(type, text, true));
}

Guid NotificationManager::ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) {
  if (const Entry* entry = Find(NotificationType::Custom, name)) return entry->Id;
  object->SetParent(&Object(), Keep::LocalPlacement);
  MoveOffScreen(*object);
  UpdateVisibility(*object);
  return Register(NotificationType::Custom, name, object);
}

void NotificationManager::HideNotification(const Guid& id) {
  const auto toast = _permanentToasts.find(id);
  if (toast == _permanentToasts.end()) return;
  Destroy(toast->second);
  _permanentToasts.erase(toast);
  std::erase_if(_entries, [&](const Entry& entry) { return entry.Id == id; });
}

const NotificationManager::Entry* NotificationManager::Find(NotificationType type, const std::string& message) const {
  const auto entry = std::find_if(_entries.begin(), _entries.end(), [&](const Entry& candidate) {
    return candidate.Type == type && candidate.Message == message;
  });
  return entry == _entries.end() ? nullptr : &*entry;
}

Ref<SceneObject> NotificationManager::MakeToast(NotificationType type, const std::string& text, bool isPermanent) {
  const auto toast = Instantiate(Templates.at(type), ToText(type) + "Notification", &Object());
  auto* controller = toast->Get<NotificationController>();
  controller->Type = type;
  controller->IsPermanent = isPermanent;
  controller->NotificationText->SetText(text);
  MoveOffScreen(*toast);
  UpdateVisibility(*toast);
  return toast;
}

Guid NotificationManager::Register(NotificationType type, const std::string& message, const Ref<SceneObject>& toast) {
  const Guid id = Guid::New();
  _permanentToasts[id] = toast;
  _entries.push_back({type, message, CurrentClock().MonotonicSeconds(), id});
  return id;
}

// Hides the other messages by making them transparent, so that all messages keep their positions.
std::shared_ptr<void> NotificationManager::ShowOnlyPersistentWarnings() {
  const auto setMode = [manager = Ref<NotificationManager>(this)](bool showsOnlyWarnings) {
    if (!manager) return;
    manager->_showsOnlyPersistentWarnings = showsOnlyWarnings;
    for (SceneObject* toast : manager->Object().Children()) manager->UpdateVisibility(*toast);
  };
  setMode(true);
  return std::shared_ptr<void>(nullptr, [setMode](void*) { setMode(false); });
}

void NotificationManager::UpdateVisibility(SceneObject& toast) const {
  const auto* message = toast.Get<NotificationController>();
  const bool isPersistentWarning = message && message->IsPermanent && message->Type == NotificationType::Warning;
  toast.GetOrAdd<CanvasGroup>().SetAlpha(_showsOnlyPersistentWarnings && !isPersistentWarning ? 0 : 1);
}

void BuildNotificationArea(SceneObject& root) {
  RectOf(root).Stretch();
  root.Add<NotificationManager>();
  root.Add<ToastLayout>();
}

}  // namespace plom
