// Tells the user something in a short message: a term of his language's texts, as "SystemMessages/no_internet".
#pragma once

#include "INotificationManager.h"

namespace plom {

void NotifyUser(NotificationType type, std::string_view term);

}  // namespace plom
