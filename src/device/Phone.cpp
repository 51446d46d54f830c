#include "Phone.h"

#include <stdexcept>

namespace plom {
namespace {
std::unique_ptr<Phone>& Slot() {
  static std::unique_ptr<Phone> phone;
  return phone;
}
}  // namespace

Phone& CurrentPhone() {
  if (!Slot()) throw std::logic_error("No phone was set: call SetCurrentPhone before the application starts.");
  return *Slot();
}

void SetCurrentPhone(Phone phone) { Slot() = std::make_unique<Phone>(std::move(phone)); }

}  // namespace plom
