// Lets the user choose one of several texts from a list, which opens in front of everything else.
#pragma once

#include <string>
#include <vector>

#include "Selectable.h"

namespace plom {

class Dropdown : public Selectable {
 public:
  Event<int> ValueChanged;
  Ref<TextGraphic> Caption;  // shows the chosen text
  float RowHeight = 44;      // canvas units

  const std::vector<std::string>& Options() const { return _options; }
  void SetOptions(std::vector<std::string> options);
  int Value() const { return _value; }
  void SetValue(int index);
  void SetValueSilently(int index);

  void Open();
  void Close();  // a tap outside the list or a rotation of the phone closes the list as well
  bool IsOpen() const { return static_cast<bool>(_optionList); }

  void OnEveryFrame() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnClicked() override { Open(); }

 private:
  std::vector<std::string> _options;
  int _value = 0;  // index of the chosen option
  Ref<SceneObject> _optionList;
  Vector2 _screenSizeWhenOpened{0};
};

}  // namespace plom
