#include "TellUser.h"

#include "Localisation.h"
#include "Scene.h"

namespace plom {

void TellUser(NotificationType type, std::string_view term) {
  SingletonOf<INotificationManager>().ShowNotification(type, Localise(term));
}

}  // namespace plom
