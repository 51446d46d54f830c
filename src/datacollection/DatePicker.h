// A calendar to choose a day from. A tap beside it leaves things as they are.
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
  Ref<SceneObject> Days;

  void Open(Date date);
  void Turn(std::chrono::months by);  // the leaves
  void Cancel();
  void OnEveryFrame() override;

 private:
  void Show();

  Date _chosen{};
  std::chrono::year_month _month{};
};

// Over everything on that screen's canvas; hidden until it is opened.
DatePicker& AddDatePicker(SceneObject& screenRoot);

}  // namespace plom
