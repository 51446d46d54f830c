// A calendar in which the user chooses a day. A tap outside closes it without a change.
#pragma once

#include <chrono>

#include "Button.h"
#include "Graphics2d.h"

namespace plom {

class DatePicker : public Component {
 public:
  using Date = std::chrono::year_month_day;

  Event<Date> DatePicked;
  Event<> Cancelled;
  Ref<TextGraphic> Title;
  Ref<SceneObject> DayGrid;

  void Open(Date date);
  void ChangeMonth(std::chrono::months change);
  void Cancel();
  void OnEveryFrame() override;

 private:
  void ShowMonth();

  Date _selectedDate{};
  std::chrono::year_month _shownMonth{};
};

// Adds a hidden calendar. When open, it covers the screen's canvas.
DatePicker& AddDatePicker(SceneObject& screenRoot);

}  // namespace plom
