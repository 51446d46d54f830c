// Whether the receiver's antenna stands on a pole, and how high that is. Typed and shown in centimetres.
#pragma once

#include "ApplicationOptionsManager.h"
#include "Rows.h"

namespace plom {

class AntennaPoleController : public Component {
 public:
  static constexpr float MAX_POLE_HEIGTH = 1000;  // centimetres
  ElevationPoleChangedEvent OnElevationPoleChanged;
  Ref<Toggle> PoleEnableToggle;
  Ref<InputField> HeightInputField;

  void Init(const ElevationPole& pole, bool isExternalOnlyGnss);  // once
  void UpdateItemsActivity(bool isInteractable);
  const ElevationPole& GetPole() const { return _pole; }
  // In centimetres; "." and "," both count. None for what is no number.
  static std::optional<float> GetHeight(std::string text);

 private:
  void ModeChanged(bool isEnabled);
  void HeightTyped(const std::string& text);
  std::string HeightText() const;
  ElevationPole _pole;
  bool _isInteractable = false;
};

AntennaPoleController& AddPoleEditor(SceneObject& list);

}  // namespace plom
