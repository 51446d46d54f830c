/*
 * Builds the pages for toasts and for the loader, whose components start the display on their
 * first frame. ToastsPage looks for the NotificationManager among its children, so BuildToastsPage
 * has to set up the notification area before that frame.
 */
#include "CorePages.h"

#include "LoaderController.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Widgets.h"

namespace plom {
namespace {

// Shows one toast of each type, in several languages and lengths.
class ToastsPage : public Component {
 public:
  void OnFirstFrame() override {
    auto& notificationManager = *Object().GetInChildren<NotificationManager>();
    const auto showToast = [&](NotificationType type, const char* language, const char* term) {
      // The language changes before Localise runs, so that each term is looked up in its own
      // language.
      SetLanguage(language);
      notificationManager.ShowNotificationPermanent(type, Localise(term));
    };
    showToast(NotificationType::Info, "en", "SystemMessages/retrieving_gis_data");
    showToast(NotificationType::Success, "ja", "SystemMessages/placemark_creation_successfully");
    showToast(NotificationType::Warning, "de", "SystemMessages/autodetect_height_failed");
    showToast(NotificationType::Error, "ru", "SystemMessages/placemark_position_update_failed");
    // Otherwise Russian, set for the last toast, would stay on for what follows.
    SetLanguage("en");
    // No duration is passed here, so the text has to agree with the default of ShowNotification.
    notificationManager.ShowNotification(NotificationType::Info, "This message disappears after 5 s.");
  }
};

class LoaderPage : public Component {
 public:
  // Nothing on this page hides the loader again.
  void OnFirstFrame() override { Object().Add<LoaderController>().ShowLoader(); }
};

}  // namespace

void BuildToastsPage(SceneObject& root) {
  root.Add<Canvas>().SetReferenceSize({400, 800}, 0.5f);
  SceneObject& areaBelowMenu = AddRectangle(root, "BelowMenu");
  RectOf(areaBelowMenu).FillParent(0, 0, 0, 30);
  BuildNotificationArea(AddRectangle(areaBelowMenu, "Notifications"));
  root.Add<ToastsPage>();
}

void BuildLoaderPage(SceneObject& root) { root.Add<LoaderPage>(); }

}  // namespace plom
