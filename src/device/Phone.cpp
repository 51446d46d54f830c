/*
 * Keeps the application's single Phone behind a pointer that starts null, so CurrentPhone() can
 * detect a use before setup.
 */
#include "Phone.h"

#include <stdexcept>

namespace plom {
namespace {
std::unique_ptr<Phone>& StoredPhone() {
  static std::unique_ptr<Phone> phone;
  return phone;
}
}  // namespace

Phone& CurrentPhone() {
  if (!StoredPhone()) throw std::logic_error("No phone was set: call SetCurrentPhone before the application starts.");
  return *StoredPhone();
}

// Destroys the previous Phone, so no reference from CurrentPhone() may be kept across this call.
void SetCurrentPhone(Phone phone) { StoredPhone() = std::make_unique<Phone>(std::move(phone)); }

}  // namespace plom
