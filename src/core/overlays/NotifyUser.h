// Shows the user a short message. The term, such as "SystemMessages/no_internet", is localised.
#pragma once

#include "INotificationManager.h"

namespace plom {

void NotifyUser(NotificationType type, std::string_view term);

}  // namespace plom
