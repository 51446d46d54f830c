#include "PlacemarkMobileClicker.h"

#include "Recognisers.h"

namespace plom {

void PlacemarkMobileClicker::OnCreated() {
  Object().Ensure<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) { OnInputClicked(); });
}

}  // namespace plom
