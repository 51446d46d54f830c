#include "NotifyUser.h"

#include "Localisation.h"
#include "Scene.h"

namespace plom {

void NotifyUser(NotificationType type, std::string_view term) {
  SingletonOf<INotificationManager>().ShowNotification(type, Localise(term));
}

}  // namespace plom
