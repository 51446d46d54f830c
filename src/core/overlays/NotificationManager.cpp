#include "NotificationManager.h"

#include "Clock.h"
#include "NotificationController.h"
#include "ToastLayout.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr double MIN_REPEAT_SECONDS = 5;  // the same message is not shown again within this time

// Moves a new toast off the screen. ToastLayout positions it at the end of the frame.
void MoveOffScreen(SceneObject& toast) {
  RectOf(toast).SetAnchors({0, 1}, {0, 1}).SetPivot({0, 1}).SetAnchoredPosition(Vector2(2 * ScreenSize().y));
}

}  // namespace

NotificationManager::NotificationManager()
    : ToastTemplates{{NotificationType::Info, &BuildInfoToast},
                     {NotificationType::Success, &BuildSuccessToast},
                     {NotificationType::Warning, &BuildWarningToast},
                     {NotificationType::Error, &BuildErrorToast}} {}

void NotificationManager::ShowNotification(NotificationType type, const std::string& text) {
  const double now = CurrentClock().MonotonicSeconds();
  std::erase_if(_recentMessages,
                [&](const RecentMessage& recentMessage) { return now - recentMessage.CreatedAt > MIN_REPEAT_SECONDS; });
  if (FindRecentMessage(type, text)) return;
  MakeToast(type, text, false);
  _recentMessages.push_back({type, text, now, {}});
}

Guid NotificationManager::ShowNotificationPermanent(NotificationType type, const std::string& text) {
  if (const RecentMessage* recentMessage = FindRecentMessage(type, text)) return recentMessage->Id;
  return AddPermanentToast(type, text, MakeToast(type, text, true));
}

Guid NotificationManager::ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) {
  if (const RecentMessage* recentMessage = FindRecentMessage(NotificationType::Custom, name)) return recentMessage->Id;
  object->SetParent(&Object(), Keep::LocalPlacement);
  MoveOffScreen(*object);
  UpdateToastVisibility(*object);
  return AddPermanentToast(NotificationType::Custom, name, object);
}

void NotificationManager::HideNotification(const Guid& id) {
  const auto toast = _permanentToasts.find(id);
  if (toast == _permanentToasts.end()) return;
  Destroy(toast->second);
  _permanentToasts.erase(toast);
  std::erase_if(_recentMessages, [&](const RecentMessage& recentMessage) { return recentMessage.Id == id; });
}

const NotificationManager::RecentMessage* NotificationManager::FindRecentMessage(NotificationType type,
                                                                                 const std::string& message) const {
  const auto recentMessage = std::find_if(
      _recentMessages.begin(), _recentMessages.end(),
      [&](const RecentMessage& candidate) { return candidate.Type == type && candidate.Message == message; });
  return recentMessage == _recentMessages.end() ? nullptr : &*recentMessage;
}

Ref<SceneObject> NotificationManager::MakeToast(NotificationType type, const std::string& text, bool isPermanent) {
  const auto toast = Instantiate(ToastTemplates.at(type), ToText(type) + "Notification", &Object());
  auto* toastController = toast->Get<NotificationController>();
  toastController->Type = type;
  toastController->IsPermanent = isPermanent;
  toastController->NotificationText->SetText(text);
  MoveOffScreen(*toast);
  UpdateToastVisibility(*toast);
  return toast;
}

Guid NotificationManager::AddPermanentToast(NotificationType type, const std::string& message,
                                            const Ref<SceneObject>& toast) {
  const Guid toastId = Guid::New();
  _permanentToasts[toastId] = toast;
  _recentMessages.push_back({type, message, CurrentClock().MonotonicSeconds(), toastId});
  return toastId;
}

// Hides messages by making them transparent, so that all messages keep their positions.
std::shared_ptr<void> NotificationManager::ShowOnlyPersistentWarnings() {
  const auto setOnlyWarningsShown = [manager = Ref<NotificationManager>(this)](bool showsOnlyWarnings) {
    if (!manager) return;
    manager->_showsOnlyPersistentWarnings = showsOnlyWarnings;
    for (SceneObject* toast : manager->Object().Children()) manager->UpdateToastVisibility(*toast);
  };
  setOnlyWarningsShown(true);
  return std::shared_ptr<void>(nullptr, [setOnlyWarningsShown](void*) { setOnlyWarningsShown(false); });
}

void NotificationManager::UpdateToastVisibility(SceneObject& toast) const {
  const auto* toastController = toast.Get<NotificationController>();
  const bool isPersistentWarning =
      toastController && toastController->IsPermanent && toastController->Type == NotificationType::Warning;
  toast.GetOrAdd<CanvasGroup>().SetAlpha(_showsOnlyPersistentWarnings && !isPersistentWarning ? 0 : 1);
}

void BuildNotificationArea(SceneObject& root) {
  RectOf(root).FillParent();
  root.Add<NotificationManager>();
  root.Add<ToastLayout>();
}

}  // namespace plom
